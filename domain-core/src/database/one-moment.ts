import { sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db } from './tables.ts'

/** Several reads that must fit together: nothing is written between them. They also cost a fraction of single ones. */
export const asOfOneMoment = async <T>(db: Db, read: (db: Db) => Promise<T>): Promise<T> => {
  if (db.isTransaction) return read(db)
  if (dialectOf(db) === 'sqlite') return db.transaction().execute(trx => read(trx))
  return db
    .transaction()
    .setIsolationLevel('repeatable read')
    .setAccessMode('read only')
    .execute(async trx => {
      // A rebuild takes this one first. Whoever did not wait for it here would read the new tables as of before they were filled.
      await sql`lock table ${sql.table(LOCKED_FIRST)} in access share mode`.execute(trx)
      return read(trx)
    })
}

/** A projection table. */
export const LOCKED_FIRST = 'roles'
