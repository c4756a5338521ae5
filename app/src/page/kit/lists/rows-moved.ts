import { useEffectEvent, useLayoutEffect, useRef } from 'react'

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
    // What comes below the others moves none of them.
    const isMoved = before.current === '' || !shown.startsWith(before.current)
    before.current = shown
    if (!isMoved) return
    movedAt.current = performance.now()
    moved()
  }, [shown])
  return () => performance.now() < movedAt.current + ROWS_MOVED_MS
}
