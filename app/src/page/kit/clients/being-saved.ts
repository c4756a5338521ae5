/**
 * Work that somebody confirmed and that isn't recorded yet. Signing out waits for it: sent later, it would be refused
 * without a word, or recorded as the next person's.
 */
const underWay = new Set<Promise<unknown>>()

/** The longest that signing out waits: a printer may never answer. */
const WAIT_MS = 5000

export const beingSaved = <Answer>(work: Promise<Answer>): Promise<Answer> => {
  const over = () => void underWay.delete(work)
  underWay.add(work)
  work.then(over, over)
  return work
}

export const allSaved = async (): Promise<void> => {
  const latest = performance.now() + WAIT_MS
  while (underWay.size > 0 && performance.now() < latest) {
    const late = new Promise(resolve => setTimeout(resolve, latest - performance.now()))
    await Promise.race([Promise.allSettled(underWay), late])
  }
}
