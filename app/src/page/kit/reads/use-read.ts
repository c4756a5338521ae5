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

/** Something that was read. A failed read is never "none": look at `state` first, or leave that to `ReadPlace`. */
export type Read<Value> = ({ state: 'read'; value: Value } | { state: 'reading' | 'failed'; value: null }) & {
  /** The last value, also that of an earlier key: for a place that shows it until the next one is there. */
  latest: Value | null
  /** It has failed, and "Try again" is reading it. */
  trying: boolean
  /** Reads it again, and answers whether that worked. Meanwhile the old value stays. */
  refresh: () => Promise<boolean>
  /** Shows a value that is still being saved. A read under way is ignored: its answer would be the old value. */
  put(value: Value): void
}

/**
 * Reads a value, and again for each new `key`:
 *
 *   const account = useRead(() => readAccount(accountId), accountId)
 *   <ReadPlace read={account}>{({ name }) => name}</ReadPlace>
 *
 * The value of an older key is never shown for a newer one.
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

/**
 * A list that is read as a whole, for hooks that work with lists: `useDeeds(useReadRows(groups, group => group.groupId))`.
 */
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
