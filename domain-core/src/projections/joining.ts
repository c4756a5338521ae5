/**
 * A PC that joins a pharmacy is sent years of records, the oldest first. Were they worked out as they come, whoever was removed
 * since could sign in meanwhile, and stock would be sold at prices of years ago. So as long as nobody can sign in on a PC,
 * entries are only kept. Worked out at once in the end, each also takes a fifth of the time.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'

/** Stands while the log holds entries that are not worked out: more are awaited, or all are here and it was begun. */
const KEPT_META = 'entriesKept'
const AWAITING = 'awaiting'
const ALL_HERE = 'all'

const anybody = prepared((db, _: object) => db.selectFrom('staff_members').select('id').limit(sql.lit(1)))

/** Whether what comes in now is only kept. */
export const keepsOnly = async (trx: Transaction): Promise<boolean> => {
  if (await anybody.first(trx, {})) return false
  await writeMeta(trx, KEPT_META, AWAITING)
  return true
}

export const holdsKeptEntries = async (db: Db): Promise<boolean> => (await readMeta(db, KEPT_META)) !== null

/** Until then nothing works them out, whatever else has the log worked out anew: an update that came meanwhile, above all. */
export const awaitsEntries = async (db: Db): Promise<boolean> => (await readMeta(db, KEPT_META)) === AWAITING

export const awaitNoMore = (trx: Transaction): Promise<void> => writeMeta(trx, KEPT_META, ALL_HERE)

export const leaveNoneKept = (trx: Transaction): Promise<void> => deleteMeta(trx, KEPT_META)
