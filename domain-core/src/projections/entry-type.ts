import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import type { ActivityLine } from '../oversight/activity-line.ts'
import type { ExceptionFacts } from '../oversight/exception-kinds.ts'
import type { Permission } from '../people/permissions.ts'
import type { Hasher } from '../vocabulary/made-id.ts'

/**
 * All that the rest of the system must know of an entry type, said once, in the file of the capability that writes it.
 * The central tables are merged from these records.
 */
export interface EntryType<P> {
  /** The version written now, and the highest that can be projected. */
  readonly version: number
  /**
   * Whether a payload has the form of this type's. An entry without it is flagged, and nothing follows from it. Left out
   * where `apply` decides itself what makes sense.
   */
  readonly carries?: (payload: unknown) => boolean
  /** What the person who did it must have been allowed, wherever it was done. */
  readonly needs: Needs | ((payload: P) => Needs)
  /** Who did it, where that is neither who asked for its approval nor who stands in `by`. */
  readonly doer?: (payload: P, trx: Transaction, deviceId: string) => string | null | Promise<string | null>
  /** The exception it raises, if any. */
  readonly exception?: (entry: Entry<P>) => ExceptionFacts | null
  /** What it sets of what any PC may change; it then also carries what was held when it was made. */
  readonly settings?: SettingsOf<P>
  /** What else it changes that any PC may change: see standing-changes.ts. */
  readonly changes?: ChangesOf<P>
  /** The subjects it introduces by name, for changes that were heard of before them. */
  readonly introduces?: (entry: Entry<P>) => readonly Subject[]
  /** Its line in the activity log; null for what only the exceptions register tells of. */
  readonly activity: ((payload: P) => ActivityLine) | null
  /** Writes the rows that follow from it. */
  readonly apply: Apply<P>
  /** For what a broken PC may record under ids that are taken. Left out, the next start then works everything out anew. */
  readonly copies?: CopiesOf<P>
  /** For one that may tell of thousands of stock items: what follows for each of them. See lines-later.ts. */
  readonly lines?: Lines<P>
}

/** An owner, a permission, or nobody's right in particular. */
export type Needs = 'owner' | Permission | null

export interface Subject {
  readonly kind: string
  readonly id: string
}

export interface SettingsOf<P> {
  /** What kind of thing the settings belong to, and which one. */
  readonly kind: string
  readonly id: (payload: P) => string
  /** Which it sets, where it also tells others that it leaves as they are; else each of the kind's that it holds. */
  readonly fields?: readonly string[]
  /** For settings that are lists: what each held before, so that what was taken away stays away. */
  readonly previous?: (payload: P) => Readonly<Record<string, readonly string[] | undefined>>
}

export interface ChangesOf<P> {
  /** Whatever changes the same thing names the same subject; null when this entry changes nothing of the kind. */
  readonly subject: (payload: P) => Subject | null
  /**
   * Writes what it changes over whatever is there, once it stands. That may be at a later entry, so it fails at nothing
   * that `carries` and `apply` let pass.
   */
  readonly stand: (trx: Transaction, entry: Entry<P>, position: string) => Promise<void>
}

/** See copies.ts. */
export interface CopiesOf<P> {
  /** Where the earliest entry stands that has taken any of what this one adds; `END` where that isn't known. */
  readonly takenAt: (trx: Transaction, entry: Entry<P>) => Promise<string | null>
  /**
   * Deletes what `apply` wrote. An entry that says the same is applied next. Left out where too much rests on it: heard of
   * before what it copies, a copy then has the next start work everything out anew.
   */
  readonly takeBack?: (trx: Transaction, entry: Entry<P>, position: string) => Promise<void>
  /** The ids of the same PC's entries that have taken something from what it wrote. */
  readonly followers?: (trx: Transaction, entry: Entry<P>) => Promise<readonly string[]>
  /** The ids of the same PC's entries that it kept from being projected, by what the other doesn't take. */
  readonly kept?: (trx: Transaction, entry: Entry<P>) => Promise<readonly string[]>
}

export interface Lines<P> {
  readonly count: (payload: P) => number
  /** Writes what follows from the lines from one up to, not including, another. */
  readonly apply: (
    trx: Transaction,
    entry: Entry<P>,
    position: string,
    lines: { from: number; upTo: number },
  ) => Promise<TakenOver>
}

export type Apply<P> = (
  trx: Transaction,
  entry: Entry<P>,
  position: string,
  hasher: Hasher,
) => Promise<TakenOver> | Promise<void>

/**
 * What is worked out anew from the entry's position on, besides the stock items that it moves: whatever it took back when
 * it took the place of an entry already projected, and the stock items to which it means something without moving them.
 */
export interface TakenOver {
  /** Ascending. */
  readonly stockItemIds: readonly string[]
}

export const entryType = <P>(type: EntryType<P>): EntryType<P> => type

/** For an entry that changes what no table holds, or only through its `changes`. */
export const appliesNothing = async (): Promise<void> => {}
