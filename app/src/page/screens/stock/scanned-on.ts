import { type KeyboardEvent, type RefObject, useRef } from 'react'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'

/**
 * For boxes in which one stock item is counted. If somebody scans the next pack without having pressed Enter, the scan
 * doesn't belong into these boxes, nor does the number typed after it. Both are dropped, until an Enter by itself or a
 * correction shows that the person means these boxes again.
 */
export const useScannedOn = <Place extends HTMLElement>(place: RefObject<Place | null>) => {
  const scannedOn = useRef<'no' | 'scanned' | 'counted'>('no')
  useRefusedScan(() => {
    // A dialog is about one batch: the number typed next is that of this batch.
    if (place.current?.contains(document.activeElement) && !place.current.closest('dialog'))
      scannedOn.current = 'scanned'
  })

  /** Answers whether the key belongs to the number typed after such a scan. */
  const takes = (key: string): boolean => {
    const isDigit = /^\d$/.test(key)
    const goesOn = scannedOn.current === 'counted' && (key === 'Tab' || key === 'Enter')
    if (scannedOn.current === 'no' || !(isDigit || goesOn)) {
      scannedOn.current = 'no'
      return false
    }
    scannedOn.current = key === 'Enter' ? 'scanned' : 'counted'
    return true
  }

  return {
    ref: place,
    onPointerDownCapture: (): void => {
      scannedOn.current = 'no'
    },
    onKeyDownCapture: (event: KeyboardEvent): void => {
      if (!takes(event.key)) return
      event.preventDefault()
      event.stopPropagation()
    },
  }
}
