import { useEffect, useEffectEvent, useState } from 'react'
import { useNewestRead } from './newest-read.ts'

interface Held<Value> {
  key: string
  state: 'reading' | 'read' | 'failed'
  latest: Value | null
  settled: boolean
}

/** A failed read is never "none": who shows the value has to look at the state first, or leaves that to `ReadPlace`. */
export type Read<Value> = ({ state: 'read'; value: Value } | { state: 'reading' | 'failed'; value: null }) & {
  /** What was read last, also for the key before: for what stays in sight until the next is there. */
  latest: Value | null
  /** The newest read has answered, also when it failed. */
  settled: boolean
  /** Reads it again, and answers whether that went well. What was read before stays until there is something newer. */
  refresh: () => Promise<boolean>
}

/** Reads a value at once, and anew for each key. An answer for an older key is never shown for a newer one. */
export const useRead = <Value>(read: () => Promise<Value>, key = ''): Read<Value> => {
  const [held, setHeld] = useState<Held<Value>>({ key, state: 'reading', latest: null, settled: false })
  const newest = useNewestRead()

  const refresh = async (): Promise<boolean> => {
    setHeld(now => (now.key === key ? { ...now, settled: false } : now))
    const reading = read().then(
      value => ({ value }),
      () => null,
    )
    await newest.take(reading, answer =>
      setHeld(now => {
        if (answer) return { key, state: 'read', latest: answer.value, settled: true }
        if (now.key === key && now.state === 'read') return { ...now, settled: true }
        return { key, state: 'failed', latest: null, settled: true }
      }),
    )
    return (await reading) !== null
  }
  const readAnew = useEffectEvent(refresh)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key alone is the reason to read anew
  useEffect(() => void readAnew(), [key])

  const { latest } = held
  if (held.key !== key) return { state: 'reading', value: null, latest, settled: false, refresh }
  const { state, settled } = held
  return state === 'read'
    ? { state, value: latest as Value, latest, settled, refresh }
    : { state, value: null, latest, settled, refresh }
}
