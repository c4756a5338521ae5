/** A person at the counter can wait for 100 ms, and their own sale takes part of that. */
const PART_MS = 40

/** Begins a turn at the records. It answers a function that tells whether the turn has lasted long enough. */
export const openTurn = (): (() => boolean) => {
  const began = performance.now()
  return () => performance.now() - began >= PART_MS
}

export interface Pace {
  /** How much to do until somebody else has their turn. */
  readonly amount: number
  /** Runs a part of the work, of the size `done`, and sets the next `amount` by how long it took. */
  timed(done: number, part: () => Promise<void> | void): Promise<void>
}

export interface PaceLimits {
  /** A slow disk takes its time for every part, however small: with ever smaller ones the work would hardly get on. */
  least: number
  first: number
  most: number
}

/** Cuts a long work into parts that take about as long on every PC, going by how long the last one took. */
export const openPace = ({ least, first, most }: PaceLimits): Pace => {
  let amount = first
  return {
    get amount() {
      return amount
    },
    timed: async (done, part) => {
      const began = performance.now()
      await part()
      const fits = (done * PART_MS) / Math.max(performance.now() - began, 0.1)
      // Less at once when it took too long, and more only step by step: the longest part is what somebody waits for.
      if (done > 0) amount = Math.ceil(Math.min(Math.max(fits, amount / 2, least), amount * 1.1, most))
    },
  }
}
