import { useEffect, useEffectEvent } from 'react'

interface PollOptions {
  /** With another key it begins anew. */
  key?: string
  /** How long to wait before the first read. */
  firstAfterMs?: number
  /** Doesn't read while the page can't be seen, and reads at once when it can be seen again. */
  onlySeen?: boolean
}

/**
 * Reads something again and again, since the writer never sends anything by itself: at once, and then `everyMs` after each
 * answer; with null no more. A failed read is passed over, and so is an answer that comes after the component is gone.
 */
export const usePoll = <Answer>(
  read: () => Promise<Answer>,
  take: (answer: Answer) => void,
  everyMs: number | null,
  { key = '', firstAfterMs = 0, onlySeen = false }: PollOptions = {},
): void => {
  const ask = useEffectEvent(read)
  const hear = useEffectEvent(take)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key alone is the reason to ask afresh
  useEffect(() => {
    if (everyMs === null) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let shown = true
    let asking = false
    const waitForNext = () => {
      asking = false
      if (shown) timer = setTimeout(poll, everyMs)
    }
    const poll = () => {
      if (onlySeen && document.hidden) return waitForNext()
      asking = true
      ask()
        .then(answer => {
          if (shown) hear(answer)
        })
        .then(waitForNext, waitForNext)
    }
    const lookAgain = () => {
      if (document.hidden || asking) return
      clearTimeout(timer)
      poll()
    }
    if (firstAfterMs === 0) poll()
    else timer = setTimeout(poll, firstAfterMs)
    if (onlySeen) document.addEventListener('visibilitychange', lookAgain)
    return () => {
      shown = false
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', lookAgain)
    }
  }, [everyMs, key, onlySeen])
}
