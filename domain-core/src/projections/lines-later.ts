/**
 * An entry may list thousands of stock items, as an approved count does. Its lines are applied after it, some at a time. To
 * an entry that comes in between it is as if the rest of the lines had come from another PC later on.
 */
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { entryBehind, readEntry } from '../log/reads.ts'
import type { DoPart } from './turns-of-work.ts'

/** An entry with no more lines applies them at once, which takes some 20 ms on a PC at the counter. */
export const MOST_LINES_WITH_ENTRY = 50
/** How many lines are applied in one part. */
export const LINES_AT_ONCE = 10

const LEFT_META = 'linesLeft'

interface Left {
  entryId: string
  /** The first line that isn't applied yet. */
  from: number
}

const readLeft = async (db: Db): Promise<Left[]> => JSON.parse((await readMeta(db, LEFT_META)) ?? '[]')

const writeLeft = (trx: Transaction, left: readonly Left[]): Promise<void> =>
  left.length === 0 ? deleteMeta(trx, LEFT_META) : writeMeta(trx, LEFT_META, JSON.stringify(left))

export const leaveLines = async (trx: Transaction, entryId: string): Promise<void> =>
  writeLeft(trx, [...(await readLeft(trx)), { entryId, from: 0 }])

/** The entries with lines that aren't applied yet. Until they are, nobody can tell whether their stock is missing. */
export const entriesWithLinesLeft = async (db: Db): Promise<string[]> => (await readLeft(db)).map(left => left.entryId)

export const leaveNoLines = (trx: Transaction): Promise<void> => writeLeft(trx, [])

/** Applies some lines, beginning at `from`. Answers the next one; null when none is left. */
export type WorkIn = (trx: Transaction, entry: Entry, from: number) => Promise<number | null>

/** Applies the next lines that were left. `failed` is called when lines of an entry can't be applied. */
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
