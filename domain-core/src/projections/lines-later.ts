/**
 * An entry may tell of thousands of stock items, as an approved count does. Its lines are worked in after it, some at a time. One
 * that comes later changes what it would have changed, had its entry been heard of only then.
 */
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { entryBehind, readEntry } from '../log/reads.ts'
import type { DoPart } from './turns-of-work.ts'

/** An entry with no more leaves none: they take some 20 ms on a PC at the counter. */
export const MOST_LINES_WITH_ENTRY = 50
/** Of those that are left. */
export const LINES_AT_ONCE = 10

const LEFT_META = 'linesLeft'

interface Left {
  entryId: string
  /** The first line that is not worked in yet. */
  from: number
}

const readLeft = async (db: Db): Promise<Left[]> => JSON.parse((await readMeta(db, LEFT_META)) ?? '[]')

const writeLeft = (trx: Transaction, left: readonly Left[]): Promise<void> =>
  left.length === 0 ? deleteMeta(trx, LEFT_META) : writeMeta(trx, LEFT_META, JSON.stringify(left))

export const leaveLines = async (trx: Transaction, entryId: string): Promise<void> =>
  writeLeft(trx, [...(await readLeft(trx)), { entryId, from: 0 }])

/** The entries of which lines are still to be worked in. What is missing of these isn't known to be missing. */
export const entriesWithLinesLeft = async (db: Db): Promise<string[]> => (await readLeft(db)).map(left => left.entryId)

export const leaveNoLines = (trx: Transaction): Promise<void> => writeLeft(trx, [])

/** Works some lines in, from one on, and answers the next; null when none is left. */
export type WorkIn = (trx: Transaction, entry: Entry, from: number) => Promise<number | null>

/** Works in what entries have left. `failed` is told of an entry whose lines can't be worked in. */
export const openLinesLeft = (workIn: WorkIn, failed: (trx: Transaction) => Promise<void>): DoPart => {
  let entry: Entry | null = null
  return async trx => {
    const [next, ...others] = await readLeft(trx)
    if (!next) return false
    if (entry?.id !== next.entryId) entry = await readEntry(trx, next.entryId)
    const known = entry
    entryBehind.know(trx, next.entryId, known)
    let from: number | null = null
    try {
      if (known) from = await underSavepoint(trx, 'lines_later', () => workIn(trx, known, next.from))
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
      await failed(trx)
    }
    await writeLeft(trx, from === null ? others : [{ ...next, from }, ...others])
    return true
  }
}
