/** What somebody typed or scanned that goes nowhere. The screen must say so: they have looked at the pack, or at the keys. */
export type Dropped = 'scan' | 'typed'

/** Of a scan, also what it read. */
type Hear = (what: Dropped, scanned: string) => void

const hearers = new Set<Hear>()

export const onDropped = (hear: Hear): (() => void) => {
  hearers.add(hear)
  return () => hearers.delete(hear)
}

export const sayDropped = (what: Dropped, scanned = ''): void => {
  for (const hear of hearers) hear(what, scanned)
}
