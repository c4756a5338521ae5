import { useEffect, useEffectEvent } from 'react'
import { onDropped } from './rules/dropped.ts'

/** For a form whose boxes take no scans: `say` tells the person so when something is scanned there. */
export const useRefusedScan = (say: (scanned: string) => void): void => {
  const hear = useEffectEvent(say)
  useEffect(() => onDropped((what, scanned) => what === 'scan' && hear(scanned)), [])
}
