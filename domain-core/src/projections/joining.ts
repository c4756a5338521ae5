/**
 * A PC that joins a pharmacy is sent years of entries, the oldest first. Until it has them all it only keeps them, and
 * nobody can sign in there: people who left long ago could, and stock would be sold at prices of years ago. Working them all
 * out at the end also takes a fifth of the time.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'

/**
 * There while the log holds entries that aren't worked out: because more are awaited, or because the work has only begun.
 */
export const KEPT_META = 'entriesKept'
export const AWAITING = 'awaiting'
const ALL_HERE = 'all'

const anybody = prepared((db, _: object) => db.selectFrom('staff_members').select('id').limit(sql.lit(1)))

/** Whether entries that come in now are only kept. */
export const keepsOnly = async (trx: Transaction): Promise<boolean> => {
  if (await anybody.first(trx, {})) return false
  await writeMeta(trx, KEPT_META, AWAITING)
  return true
}

export const holdsKeptEntries = async (db: Db): Promise<boolean> => (await readMeta(db, KEPT_META)) !== null

/** Until the last entry is here nothing works them out, not even an update that would otherwise rebuild everything. */
export const awaitsEntries = async (db: Db): Promise<boolean> => (await readMeta(db, KEPT_META)) === AWAITING

export const awaitNoMore = (trx: Transaction): Promise<void> => writeMeta(trx, KEPT_META, ALL_HERE)

/** For each PC how many entries there are, as far as this one has heard while it joined. Gone once it has them. */
const AWAITED_META = 'entriesAwaited'

export const openAwaitedEntries = (db: Db) => ({
  awaitedEntries: async (): Promise<ReadonlyMap<string, number> | null> => {
    const noted = await readMeta(db, AWAITED_META)
    return noted === null ? null : new Map(JSON.parse(noted) as [string, number][])
  },
  noteAwaitedEntries: (awaited: ReadonlyMap<string, number> | null): Promise<void> =>
    awaited ? writeMeta(db, AWAITED_META, JSON.stringify([...awaited])) : deleteMeta(db, AWAITED_META),
})

export const leaveNoneKept = (trx: Transaction): Promise<void> => deleteMeta(trx, KEPT_META)
