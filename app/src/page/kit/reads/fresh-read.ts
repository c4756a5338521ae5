import { useEffect, useEffectEvent, useState } from 'react'
import { useNewestRead } from './newest-read.ts'

/**
 * Reads a value at once, and again whenever `refresh` says so. The value before stays until the new one is there, and
 * when the new one can't be read. `landed` says that the first read has answered, also when it failed. Who has to know
 * that the answer is there awaits `refresh`.
 */
export const useFreshRead = <Value>(read: () => Promise<Value>) => {
  const [{ value, landed }, setAnswer] = useState<{ value: Value | null; landed: boolean }>({
    value: null,
    landed: false,
  })
  const newest = useNewestRead()

  const refresh = () =>
    newest.take(
      read().then(
        answer => ({ answer }),
        () => null,
      ),
      read => setAnswer(before => ({ value: read ? read.answer : before.value, landed: true })),
    )
  const firstRead = useEffectEvent(refresh)
  useEffect(() => void firstRead(), [])

  return { value, landed, refresh }
}
