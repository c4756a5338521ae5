/**
 * An entry may tell of thousands of stock items, as an approved count does, and whoever sells would wait until all of them are
 * worked in. So its lines are worked in after it, some at a time.
 *
 * 1. A line that comes later changes what it would have changed, had its entry been heard of only then.
 * 2. What is left is on record with what was done: a start after a crash goes on from there.
 * 3. A replay does all at once, and leaves nothing.
 */
import { isDatabaseFailure } from '../database/failure.ts'
import { inTransaction } from '../database/in-transaction.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { readEntry } from '../log/reads.ts'

/** They take some 20 ms on a PC at the counter. */
export const LINES_AT_ONCE = 50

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

export const leaveNothing = (trx: Transaction): Promise<void> => writeLeft(trx, [])

/** Works some lines in, from one on, and answers the next; null when none is left. */
export type WorkIn = (trx: Transaction, entry: Entry, from: number) => Promise<number | null>

/** Ends what entries have left, in transactions of their own. `failed` is told of an entry whose lines can't be worked in. */
export const workInLeft = async (
  db: Db,
  workIn: WorkIn,
  failed: (trx: Transaction) => Promise<void>,
): Promise<void> => {
  let entry: Entry | null = null
  const workInNext = async (trx: Transaction): Promise<boolean> => {
    const [next, ...others] = await readLeft(trx)
    if (!next) return false
    if (entry?.id !== next.entryId) entry = await readEntry(trx, next.entryId)
    const known = entry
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
  while (await inTransaction(db, workInNext)) await nextTurn()
}
