import { useEffect, useEffectEvent } from 'react'
import { onRefusedScan } from './scans.ts'

/** For a part whose boxes take no scans: it says so, rather than that nothing happens. */
export const useRefusedScan = (say: () => void): void => {
  const hear = useEffectEvent(say)
  useEffect(() => onRefusedScan(() => hear()), [])
}
