import { type KeyboardEvent, type RefObject, useRef } from 'react'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'

/**
 * For what holds boxes in which things are counted. A scan has no place in them, nor has the number that is typed after it:
 * whoever scans on without a look has the next pack in hand. Both go nowhere, until an Enter by itself or a correction shows
 * that these boxes are meant.
 */
export const useScannedOn = <Place extends HTMLElement>(place: RefObject<Place | null>) => {
  const scannedOn = useRef<'no' | 'scanned' | 'counted'>('no')
  useRefusedScan(() => {
    if (place.current?.contains(document.activeElement)) scannedOn.current = 'scanned'
  })

  /** Whether the key is part of that number. */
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
