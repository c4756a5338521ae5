import type { Db } from './tables.ts'

/** Several reads that must fit together: nothing is written between them. They also cost a fraction of single ones. */
export const asOfOneMoment = async <T>(db: Db, read: (db: Db) => Promise<T>): Promise<T> =>
  db.isTransaction ? read(db) : db.transaction().execute(trx => read(trx))
