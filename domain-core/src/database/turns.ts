/**
 * Settles once whoever came meanwhile has had their turn: a sale waits for what is read in one go. The first may come before
 * messages do.
 */
export const nextTurn = async (): Promise<void> => {
  for (let turn = 0; turn < 2; turn++) await new Promise(resolve => setImmediate(resolve))
}

/** Goes through a long list so many at a time, and whoever sells goes first between them. */
export const inTurns = async <T, R>(
  list: readonly T[],
  size: number,
  work: (part: readonly T[]) => Promise<readonly R[]>,
): Promise<R[]> => {
  const done: R[] = []
  for (let from = 0; from < list.length; from += size) {
    if (from > 0) await nextTurn()
    for (const result of await work(list.slice(from, from + size))) done.push(result)
  }
  return done
}

/** Two instants, the second no longer counted. */
export interface TimeSpan {
  from: number
  before: number
}

const STRETCH_MS = 10 * 86_400_000

/** Reads what happened over a long time a few days at once, and whoever sells goes first between them. Sums add up from all. */
export const overTime = <R>(
  { from, before }: TimeSpan,
  read: (span: TimeSpan) => Promise<readonly R[]>,
): Promise<R[]> => {
  const starts = Array.from({ length: Math.ceil((before - from) / STRETCH_MS) }, (_, at) => from + at * STRETCH_MS)
  return inTurns(starts, 1, ([start]) => read({ from: start!, before: Math.min(start! + STRETCH_MS, before) }))
}
