import type { Page } from 'playwright-core'

/**
 * A person's way through a screen, for `npm run pictures`. A screen keeps its walk beside it, in a file named *.walk.ts
 * that exports it as `walk`. It starts at the program's first screen, in a program and on data of its own.
 */
export interface Walk {
  /** The program's switches, for example ['--seed-demo=busy']. */
  args: string[]
  /** It starts in a pharmacy where nobody works yet. */
  inNewPharmacy?: true
  /** `picture` keeps what is on the screen now, or on another page, in each of the window's usual widths. */
  go(page: Page, picture: (name: string, shown?: Page) => Promise<void>): Promise<void>
}
