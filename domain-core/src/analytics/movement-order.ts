import { byCodeUnits } from '../log/position.ts'

/** The `entry_id` of a movement that was worked out later for an entry: one of these words, and then the entry's id. */
const DERIVED = { lateSync: 'latesync:', reallocation: 'realloc:' } as const

export type DerivedKind = keyof typeof DERIVED

export const derivedKind = (entryId: string): DerivedKind | null =>
  entryId.startsWith(DERIVED.lateSync) ? 'lateSync' : entryId.startsWith(DERIVED.reallocation) ? 'reallocation' : null

export const sourceEntryId = (entryId: string): string => {
  const kind = derivedKind(entryId)
  return kind === null ? entryId : entryId.slice(DERIVED[kind].length)
}

/** The order in which stock moved: a movement that was worked out for an entry comes after those of the entry itself. */
export const compareMovements = (a: Moved, b: Moved): number =>
  byCodeUnits(a.position, b.position) ||
  Number(derivedKind(a.entry_id) !== null) - Number(derivedKind(b.entry_id) !== null) ||
  byCodeUnits(a.entry_id, b.entry_id) ||
  a.part - b.part

interface Moved {
  position: string
  entry_id: string
  part: number
}
