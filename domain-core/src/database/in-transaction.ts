import type { Db, Transaction } from './tables.ts'

/** As part of the transaction that is given, or in one of its own. */
export const inTransaction = <T>(db: Db, work: (trx: Transaction) => Promise<T>): Promise<T> =>
  db.isTransaction ? work(db as Transaction) : db.transaction().execute(work)
