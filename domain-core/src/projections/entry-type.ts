import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import type { ActivityLine } from '../oversight/activity-line.ts'
import type { ExceptionFacts } from '../oversight/exception-kinds.ts'
import type { Permission } from '../people/permissions.ts'
import type { Hasher } from '../vocabulary/made-id.ts'

/**
 * Everything that the rest of the system must know of an entry type. It stands in the file of the capability that records
 * such entries, and `entry-types.ts` lists them all.
 */
export interface EntryType<P> {
  /** The version that is recorded now. Entries of a higher one can't be projected. */
  readonly version: number
  /**
   * Whether a payload has the form that this type needs. An entry without it is flagged, and changes nothing. Left out where
   * `apply` checks the payload itself.
   */
  readonly carries?: (payload: unknown) => boolean
  /** What the person who did it needs to be allowed. */
  readonly needs: Needs | ((payload: P) => Needs)
  /** Who did it, where that is neither the person who asked for the approval nor the one in `by`. */
  readonly doer?: (payload: P, trx: Transaction, deviceId: string) => string | null | Promise<string | null>
  /** The exception that the entry raises, if any. */
  readonly exception?: (entry: Entry<P>) => ExceptionFacts | null
  /** The settings that the entry changes, which any PC may change. */
  readonly settings?: SettingsOf<P>
  /** What else the entry changes that any PC may change: see standing-changes.ts. */
  readonly changes?: ChangesOf<P>
  /** The things that the entry adds. Changes of them may have come to this PC before it. */
  readonly introduces?: (entry: Entry<P>) => readonly Subject[]
  /** The entry's line in the activity log; null where only the exceptions tell of it. */
  readonly activity: ((payload: P) => ActivityLine) | null
  /** Writes the entry's rows. */
  readonly apply: Apply<P>
  /**
   * For entries that add something under an id: see copies.ts. Left out, a copy has the next start work everything out anew.
   */
  readonly copies?: CopiesOf<P>
  /** For an entry that may list thousands of stock items: writes the rows of each line. See lines-later.ts. */
  readonly lines?: Lines<P>
}

/** Null when nobody needs a right for it. */
export type Needs = 'owner' | Permission | null

export interface Subject {
  readonly kind: string
  readonly id: string
}

export interface SettingsOf<P> {
  /** The name of the `SettingKind`, and the id of the thing that the settings belong to. */
  readonly kind: string
  readonly id: (payload: P) => string
  /**
   * The fields that the entry may change, where its payload has others too. Else every field of the kind that the payload
   * has.
   */
  readonly fields?: readonly string[]
  /** For settings that are lists: what each held before the change. So it is known what the change took away. */
  readonly previous?: (payload: P) => Readonly<Record<string, readonly string[] | undefined>>
}

export interface ChangesOf<P> {
  /**
   * The thing that is changed. All entry types that change it name it alike. Null when this entry changes nothing of the
   * kind.
   */
  readonly subject: (payload: P) => Subject | null
  /**
   * Writes the change, over whatever is there. It may be called long after `apply`, when another change no longer stands, so
   * it must not fail for a payload that `carries` and `apply` took.
   */
  readonly stand: (trx: Transaction, entry: Entry<P>, position: string) => Promise<void>
}

/** See copies.ts. */
export interface CopiesOf<P> {
  /** The position of the earliest entry that has taken an id that this one adds; `END` where that can't be told. */
  readonly takenAt: (trx: Transaction, entry: Entry<P>) => Promise<string | null>
  /**
   * Deletes what `apply` wrote, to make room for the entry that counts. Left out where too much depends on those rows: then
   * the next start works everything out anew.
   */
  readonly takeBack?: (trx: Transaction, entry: Entry<P>, position: string) => Promise<void>
  /** The ids of the same PC's entries that build on the rows of this one. */
  readonly followers?: (trx: Transaction, entry: Entry<P>) => Promise<readonly string[]>
  /** The ids of the same PC's entries that could not be projected because of this one, and can be once it is taken back. */
  readonly kept?: (trx: Transaction, entry: Entry<P>) => Promise<readonly string[]>
}

export interface Lines<P> {
  readonly count: (payload: P) => number
  /** Writes the rows of the lines `from` to `upTo`, which itself isn't one of them. */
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

/** Stock items to work out anew from the entry's position on, besides those that its movements touch. */
export interface TakenOver {
  /** In ascending order. */
  readonly stockItemIds: readonly string[]
}

export const entryType = <P>(type: EntryType<P>): EntryType<P> => type

/** For an entry type that writes all its rows through `changes`, or none. */
export const appliesNothing = async (): Promise<void> => {}
