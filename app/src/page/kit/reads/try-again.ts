/** "Try again" means all that the screen lacks, whichever part of it says so: what failed together is read together. */
import { useEffect, useEffectEvent } from 'react'

const failedReads = new Set<() => void>()

/** For every way of reading: while it has failed, `tryAgain` reads it again. */
export const useTriedAgain = (failed: boolean, read: () => void): void => {
  const readAgain = useEffectEvent(read)
  useEffect(() => {
    if (!failed) return
    const again = () => readAgain()
    failedReads.add(again)
    return () => void failedReads.delete(again)
  }, [failed])
}

export const tryAgain = (): void => {
  for (const again of failedReads) again()
}
