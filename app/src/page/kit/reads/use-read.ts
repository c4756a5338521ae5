import { useEffect, useEffectEvent, useState } from 'react'
import { useReadsInTurn } from './in-turn.ts'
import { useNewestRead } from './newest-read.ts'
import { useTriedAgain } from './try-again.ts'

interface Held<Value> {
  key: string
  state: 'reading' | 'read' | 'failed'
  latest: Value | null
  trying: boolean
}

/** A failed read is never "none": who shows the value has to look at the state first, or leaves that to `ReadPlace`. */
export type Read<Value> = ({ state: 'read'; value: Value } | { state: 'reading' | 'failed'; value: null }) & {
  /** What was read last, also for the key before: for what stays in sight until the next is there. */
  latest: Value | null
  /** It has failed, and is being read again. */
  trying: boolean
  /** Reads it again, and answers whether that went well. What was read before stays until there is something newer. */
  refresh: () => Promise<boolean>
  /** Shows a value that is still being saved. Whatever was asked for before is thrown away: it doesn't know of it. */
  put(value: Value): void
}

/**
 * Reads a value at once, and anew for each key, once the read before has been answered. An answer for an older key is never
 * shown for a newer one.
 */
export const useRead = <Value>(read: () => Promise<Value>, key = ''): Read<Value> => {
  const [held, setHeld] = useState<Held<Value>>({ key, state: 'reading', latest: null, trying: false })
  const newest = useNewestRead()

  const inTurn = useReadsInTurn()

  const take = async (asked: Promise<Value>): Promise<boolean> => {
    const reading = asked.then(
      value => ({ value }),
      () => null,
    )
    await newest.take(reading, answer =>
      setHeld(now => {
        if (answer) return { key, state: 'read', latest: answer.value, trying: false }
        return now.key === key && now.state === 'read' ? now : { key, state: 'failed', latest: null, trying: false }
      }),
    )
    return (await reading) !== null
  }
  const readAnew = useEffectEvent(() => take(inTurn(read)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key alone is the reason to read anew
  useEffect(() => void readAnew(), [key])

  const refresh = (): Promise<boolean> => {
    // While there is a value, nothing shows that it is being read again.
    if (held.state === 'failed') setHeld({ ...held, trying: true })
    return take(read())
  }

  const put = (value: Value): void => {
    newest.drop()
    setHeld({ key, state: 'read', latest: value, trying: false })
  }

  const { latest, trying } = held
  const state = held.key === key ? held.state : 'reading'
  useTriedAgain(state === 'failed' && !trying, () => void refresh())
  return state === 'read'
    ? { state, value: latest as Value, latest, trying, refresh, put }
    : { state, value: null, latest, trying, refresh, put }
}

/** What is read as a whole, for who works with the rows of lists: `useDeeds(useReadRows(groups, group => group.groupId))`. */
export const useReadRows = <Row>(read: Read<readonly Row[]>, idOf: (row: Row) => string) => {
  const [settled, settle] = useState(true)
  return {
    rows: read.value ?? [],
    idOf,
    settled: settled && read.state !== 'reading',
    refresh: (): void => {
      settle(false)
      void read.refresh().then(() => settle(true))
    },
  }
}
