/**
 * Adds the ending to the name of a file to save, since Windows adds only three letters of it. The file is then another one
 * than the dialog has asked about, so replacing it is asked about here.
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
