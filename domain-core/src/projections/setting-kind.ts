import type { Transaction } from '../database/tables.ts'

/**
 * A kind of thing whose settings any PC may change: said once, in the file of the capability that owns them. The rules
 * for changes made apart find here what there is to set, and where it is read.
 */
export interface SettingKind {
  /** Each is set and settled on its own. In the order in which they are told. */
  readonly fields: readonly string[]
  /** Makes a value stand where it is read, whatever change of the setting stood there. */
  readonly stand: (trx: Transaction, id: string, field: string, standing: StandingNow) => Promise<void>
  /** What people know the thing by: its name, or the id through which lists of stock find it. */
  readonly known:
    | { readonly by: 'nothing' | 'stockItemId' | 'productId' }
    | { readonly by: 'name'; readonly read: (trx: Transaction, id: string) => Promise<string | null> }
  /** The field of which it matters later what it held when, if one is: a list of rights, or a limit. */
  readonly history?: {
    readonly field: string
    /** Writes what it held from a change on, also at the changes that follow, up to one where it held something else. */
    readonly keep: (trx: Transaction, id: string, held: Held) => Promise<void>
  }
}

export interface Held {
  /** As JSON. */
  readonly value: string
  readonly from: string
  readonly upTo: string
}

/** A value, as JSON, with the position of the change that set it. */
export interface Standing {
  readonly value: string
  readonly position: string
}

/** What was made last need not be the latest by position. */
export interface StandingNow extends Standing {
  /** The latest position of any change of the setting, for what else may compete with them. */
  readonly latest: string
}
