import { useEffect, useEffectEvent } from 'react'

interface PollOptions {
  /** Another key starts afresh. */
  key?: string
  /** How long the first question waits. */
  firstAfterMs?: number
  /** Asks nothing while nobody can see the page, and at once when they see it again. */
  onlySeen?: boolean
}

/**
 * The page is told nothing, so it asks: at once, if that makes sense, and again a fixed time after each answer; with null for
 * that time it asks no more. A failed read is no news, and an answer that comes after the screen has gone is dropped.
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
