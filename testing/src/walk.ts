import { globSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { program as programFile, setUpPc } from '@corvessa/app/testing'
import type { Page } from 'playwright-core'
import { startProgram } from './program.ts'

/**
 * A person's way through a screen, for `npm run pictures`; a test sees that each gets through. A screen keeps its walk
 * beside it, in a file named *.walk.ts that exports it as `walk`. It starts at the program's first screen, in a program
 * and on data of its own.
 */
export interface Walk {
  /** The program's switches, for example ['--seed-demo=busy']. */
  args: string[]
  /** It starts in a pharmacy where nobody works yet. */
  inNewPharmacy?: true
  /** `picture` keeps what is on the screen now, or on another page. */
  go(page: Page, picture: (name: string, shown?: Page) => Promise<void>): Promise<void>
}

const pageFolder = path.join(import.meta.dirname, '../../app/src/page')

/** The file of every walk, by its name. */
export const walkFiles: ReadonlyMap<string, string> = new Map(
  globSync('**/*.walk.ts', { cwd: pageFolder })
    .toSorted()
    .map(file => [path.basename(file, '.walk.ts'), path.join(pageFolder, file)]),
)

/** Fails, with what the program wrote, where the walk doesn't get through. */
export const goWalk = async (
  file: string,
  picture: (name: string, shown: Page) => Promise<void> = async () => {},
): Promise<void> => {
  const { walk }: { walk: Walk } = await import(file)
  const userData = await mkdtemp(path.join(tmpdir(), 'walk-'))
  if (walk.inNewPharmacy) setUpPc(userData)
  const program = await startProgram(programFile, { args: ['--e2e-hidden', ...walk.args], userData })
  try {
    const page = await program.page()
    await walk.go(page, async (name, shown = page) => {
      await picture(name, shown)
      // They have read what they see: a key lies between two presses of Enter, as on the way there.
      await shown.keyboard.press('Shift')
    })
  } catch (cause) {
    throw new Error(`${path.basename(file)} did not get through:\n${program.output()}`, { cause })
  } finally {
    await program.stop()
    await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}
