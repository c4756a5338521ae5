import { useEffect, useEffectEvent, useState } from 'react'
import { useReadsInTurn } from './in-turn.ts'

type Answer<Value> = { key: string; value: Value } | { key: string; failed: true }

/**
 * Reads a value once for each key. `landed` says that the read for this key has answered, also when it failed: the
 * value is then the fallback, as it is while reading. An answer for an older key is never shown, unless as `latest`: the
 * one that stays in sight until the next is there.
 */
export const useAsyncLoad = <Value>(
  load: () => Promise<Value>,
  fallback: Value,
  key = '',
): { value: Value; latest: Value; landed: boolean } => {
  const [answer, setAnswer] = useState<Answer<Value> | null>(null)
  const read = useEffectEvent(load)
  const inTurn = useReadsInTurn()

  useEffect(() => {
    let wanted = true
    const land = (landing: Answer<Value>) => {
      if (wanted) setAnswer(landing)
    }
    inTurn(read).then(
      value => land({ key, value }),
      () => land({ key, failed: true }),
    )
    return () => {
      wanted = false
    }
  }, [key, inTurn])

  const landed = answer?.key === key
  const latest = answer && 'value' in answer ? answer.value : fallback
  return { value: landed ? latest : fallback, latest, landed }
}

export const useAsyncValue = <Value>(load: () => Promise<Value>, fallback: Value, key = ''): Value =>
  useAsyncLoad(load, fallback, key).value

const NO_ROWS: readonly never[] = []

/** The rows for exactly the text that stands in the box: those of an older text are never shown for a newer one. */
export const useSearchAsYouType = <Row>(
  text: string,
  search: (text: string) => Promise<readonly Row[]>,
): { rows: readonly Row[]; landed: boolean } => {
  const blank = text.trim() === ''
  const { value, landed } = useAsyncLoad(async () => (blank ? NO_ROWS : search(text)), NO_ROWS, text)
  return blank ? { rows: NO_ROWS, landed: true } : { rows: value, landed }
}
