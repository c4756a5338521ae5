/** What somebody typed or scanned that goes nowhere. The screen must say so: they have looked at the pack, or at the keys. */
export type Dropped = 'scan' | 'typed'

const hearers = new Set<(what: Dropped) => void>()

export const onDropped = (hear: (what: Dropped) => void): (() => void) => {
  hearers.add(hear)
  return () => hearers.delete(hear)
}

export const sayDropped = (what: Dropped): void => {
  for (const hear of hearers) hear(what)
}
