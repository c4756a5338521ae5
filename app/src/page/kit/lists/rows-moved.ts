import { useEffectEvent, useLayoutEffect, useRef } from 'react'
import { pressedBetween } from '../keys/presses.ts'

/** Nobody has read sooner which row stands under the pointer, or has the focus, now. */
const ROWS_MOVED_MS = 500

/**
 * For what decides a row at one press, given the rows' ids in their order. Answers whether they have only just come to
 * where they are: then the press was meant for the row before.
 */
export const useRowsMoved = (ids: readonly unknown[], onMoved?: () => void): (() => boolean) => {
  const shown = ids.map(id => `${id}\n`).join('')
  const before = useRef('')
  const movedAt = useRef(Number.NEGATIVE_INFINITY)
  const moved = useEffectEvent(() => onMoved?.())
  useLayoutEffect(() => {
    // What comes below the others, or goes from there, moves none of them.
    const isLonger = before.current !== '' && shown.startsWith(before.current)
    const isShorter = before.current.startsWith(shown)
    before.current = shown
    if (!isLonger && !isShorter) movedAt.current = performance.now()
    if (!isLonger) moved()
  }, [shown])
  return () => performance.now() < movedAt.current + ROWS_MOVED_MS && !(isByKey() && pressedBetween(movedAt.current))
}

/** Whoever has pressed another key since then is on their way by keyboard, and knows where the focus is. */
const isByKey = (): boolean => {
  const { event } = window
  return event instanceof UIEvent && event.detail === 0
}
