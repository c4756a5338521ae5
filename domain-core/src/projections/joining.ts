/**
 * A PC that joins a pharmacy is sent years of records, the oldest first. Were they worked out as they come, whoever was removed
 * since could sign in meanwhile, and stock would be sold at prices of years ago. So as long as nobody can sign in on a PC,
 * entries are only kept. Worked out at once in the end, each also takes a fifth of the time.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'

/** Stands while the log holds entries that are not worked out. */
const KEPT_META = 'entriesKept'

const anybody = prepared((db, _: object) => db.selectFrom('staff_members').select('id').limit(sql.lit(1)))

/** Whether what comes in now is only kept. */
export const keepsOnly = async (trx: Transaction): Promise<boolean> => {
  if (await anybody.first(trx, {})) return false
  await writeMeta(trx, KEPT_META, 'yes')
  return true
}

export const holdsKeptEntries = async (db: Db): Promise<boolean> => (await readMeta(db, KEPT_META)) !== null

export const leaveNoneKept = (trx: Transaction): Promise<void> => deleteMeta(trx, KEPT_META)
