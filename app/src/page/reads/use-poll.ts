import { useEffect, useEffectEvent } from 'react'

/**
 * The page is told nothing, so it asks: at once, if that makes sense, and again a fixed time after each answer. A failed read is no news,
 * and an answer that comes after the screen has gone is dropped. Another key starts afresh.
 */
export const usePoll = <Answer>(
  read: () => Promise<Answer>,
  take: (answer: Answer) => void,
  everyMs: number,
  { key = '', atOnce = true } = {},
): void => {
  const ask = useEffectEvent(read)
  const hear = useEffectEvent(take)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key is the reason to ask afresh
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let shown = true
    const waitForNext = () => {
      if (shown) timer = setTimeout(poll, everyMs)
    }
    const poll = () => {
      ask()
        .then(answer => {
          if (shown) hear(answer)
        })
        .then(waitForNext, waitForNext)
    }
    if (atOnce) poll()
    else waitForNext()
    return () => {
      shown = false
      clearTimeout(timer)
    }
  }, [everyMs, key, atOnce])
}
