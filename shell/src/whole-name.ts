/**
 * The ending of a file to save is added here: Windows adds three letters of it and no more. The file that then gets the name
 * is another than the dialog has asked about, so whoever would replace one is asked here too.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { FileQuestion } from './desktop.ts'

export const askForWholeName = async (
  { mode, extension }: Pick<FileQuestion, 'mode' | 'extension'>,
  ask: () => Promise<string | null>,
  mayReplace: (name: string) => Promise<boolean>,
): Promise<string | null> => {
  for (;;) {
    const chosen = await ask()
    if (chosen === null || mode === 'open' || chosen.toLowerCase().endsWith(`.${extension}`)) return chosen
    const whole = `${chosen}.${extension}`
    if (!existsSync(whole) || (await mayReplace(path.basename(whole)))) return whole
  }
}
