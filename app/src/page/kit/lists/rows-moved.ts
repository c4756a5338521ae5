import { useEffectEvent, useLayoutEffect, useRef } from 'react'
import { otherPressedSince, READ_MS } from '../keys/presses.ts'

/**
 * For buttons that decide a row at one press: answers whether the rows have only just moved. Then the press was meant for
 * the row that stood there before. `ids` are the rows' ids, in their order.
 */
export const useRowsMoved = (ids: readonly unknown[], onMoved?: () => void): (() => boolean) => {
  const shown = ids.map(id => `${id}\n`).join('')
  const before = useRef('')
  const movedAt = useRef(Number.NEGATIVE_INFINITY)
  const moved = useEffectEvent(() => onMoved?.())
  useLayoutEffect(() => {
    // Rows that are added or taken away at the end move no other row.
    const isLonger = before.current !== '' && shown.startsWith(before.current)
    const isShorter = before.current.startsWith(shown)
    before.current = shown
    if (!isLonger && !isShorter) movedAt.current = performance.now()
    if (!isLonger) moved()
  }, [shown])
  return () => performance.now() < movedAt.current + READ_MS && !(isByKey() && otherPressedSince(movedAt.current))
}

/** By keyboard, a person who has pressed another key since the rows moved knows where the focus is. */
const isByKey = (): boolean => {
  const { event } = window
  return event instanceof UIEvent && event.detail === 0
}
