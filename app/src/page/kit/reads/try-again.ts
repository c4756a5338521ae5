/** "Try again" reads everything again that has failed on the screen, wherever the button stands. */
import { useEffect, useEffectEvent } from 'react'

const failedReads = new Set<() => void>()

/** For each hook that reads: `tryAgain` calls `read` for as long as `failed` is true. */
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
