import { useLayoutEffect, useRef } from 'react'
import { READ_MS } from './presses.ts'

/**
 * For an offer that comes up while somebody types, and that a key takes: whoever typed ahead pressed it for something else.
 *
 *     const isJustOffered = useJustShown(offer)
 *     if (key === 'Enter' && !isJustOffered()) take(offer)
 */
export const useJustShown = (what: string): (() => boolean) => {
  const shownAt = useRef(Number.NEGATIVE_INFINITY)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another offer
  useLayoutEffect(() => {
    shownAt.current = performance.now()
  }, [what])
  return () => performance.now() <= shownAt.current + READ_MS
}
