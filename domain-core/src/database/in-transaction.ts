import type { Db, Transaction } from './tables.ts'

/** Runs the work in the transaction that is given, or in a new one. */
export const inTransaction = <T>(db: Db, work: (trx: Transaction) => Promise<T>): Promise<T> =>
  db.isTransaction ? work(db as Transaction) : db.transaction().execute(work)
