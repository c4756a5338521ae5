/**
 * Settles once whoever came meanwhile has had their turn: a sale waits for what is read in one go. The first may come before
 * messages do.
 */
const nextTurn = async (): Promise<void> => {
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
