/**
 * Lets everything go first that has come meanwhile, as a sale. It waits twice, since the first time may come before messages
 * are read.
 */
export const nextTurn = async (): Promise<void> => {
  for (let turn = 0; turn < 2; turn++) await new Promise(resolve => setImmediate(resolve))
}

/** Works through a long list, `size` at a time, with `nextTurn` in between. */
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

/** From an instant up to another, which itself isn't part of it. */
export interface TimeSpan {
  from: number
  before: number
}

const STRETCH_MS = 10 * 86_400_000

/** Reads a long time span in parts of ten days, with `nextTurn` in between. The caller adds up the sums of the parts. */
export const overTime = <R>(
  { from, before }: TimeSpan,
  read: (span: TimeSpan) => Promise<readonly R[]>,
): Promise<R[]> => {
  const starts = Array.from({ length: Math.ceil((before - from) / STRETCH_MS) }, (_, at) => from + at * STRETCH_MS)
  return inTurns(starts, 1, ([start]) => read({ from: start!, before: Math.min(start! + STRETCH_MS, before) }))
}
