import { sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db } from './tables.ts'

/** Runs several reads between which nothing is written, so that their answers fit together. It is also much faster. */
export const asOfOneMoment = async <T>(db: Db, read: (db: Db) => Promise<T>): Promise<T> => {
  if (db.isTransaction) return read(db)
  if (dialectOf(db) === 'sqlite') return db.transaction().execute(trx => read(trx))
  return db
    .transaction()
    .setIsolationLevel('repeatable read')
    .setAccessMode('read only')
    .execute(async trx => {
      // A rebuild locks this table first. Without waiting for it here, the reads would see the new tables while they are
      // empty.
      await sql`lock table ${sql.table(LOCKED_FIRST)} in access share mode`.execute(trx)
      return read(trx)
    })
}

export const LOCKED_FIRST = 'roles'
