import type { Transaction } from '../database/tables.ts'

/**
 * A kind of thing with settings that any PC may change, as a product or a role. It stands in the file of the capability that
 * owns the settings. The rules for changes that PCs made apart need to know which fields there are, and where their values
 * are written.
 */
export interface SettingKind {
  /** The settings, each with a value of its own, in the order in which people are told of them. */
  readonly fields: readonly string[]
  /** Writes the value that counts, over whatever is there. */
  readonly stand: (trx: Transaction, id: string, field: string, standing: StandingNow) => Promise<void>
  /** How people are told which thing it is: by its name, or by an id that lists of stock can look up. */
  readonly known:
    | { readonly by: 'nothing' | 'stockItemId' | 'productId' }
    | { readonly by: 'name'; readonly read: (trx: Transaction, id: string) => Promise<string | null> }
  /**
   * For a field whose earlier values matter later, as a role's permissions or a credit limit: a sale is judged by what was
   * allowed then.
   */
  readonly history?: {
    readonly field: string
    /** Writes the value that the field had between two positions. */
    readonly keep: (trx: Transaction, id: string, held: Held) => Promise<void>
  }
}

export interface Held {
  /** As JSON. */
  readonly value: string
  readonly from: string
  readonly upTo: string
}

/** A value, as JSON, with the position of the change that made it. */
export interface Standing {
  readonly value: string
  readonly position: string
}

/** The value that counts. Its change may have an earlier position than others, if their PCs' clocks were fast. */
export interface StandingNow extends Standing {
  /** The latest position of any change of the setting. */
  readonly latest: string
}
