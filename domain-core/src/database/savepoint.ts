import { sql } from 'kysely'
import { isDatabaseFailure } from './failure.ts'
import { OneConnectionAdapter } from './sqlite.ts'
import type { Transaction } from './tables.ts'

/**
 * Runs the work so that its failure takes back its own rows alone, and throws it on.
 * Names repeat and nest: a rollback concerns the innermost savepoint of its name.
 */
export const underSavepoint = async <T>(trx: Transaction, name: string, work: () => Promise<T>): Promise<T> => {
  await say(trx, `savepoint "${name}"`)
  try {
    const done = await work()
    await say(trx, `release savepoint "${name}"`)
    return done
  } catch (error) {
    try {
      await say(trx, `rollback to savepoint "${name}"`)
      await say(trx, `release savepoint "${name}"`)
    } catch (rollbackError) {
      // A full disk has already ended the whole transaction, savepoints included: that is what to tell.
      throw isDatabaseFailure(error) ? error : rollbackError
    }
    throw error
  }
}

const say = async (trx: Transaction, statement: string): Promise<void> => {
  const { adapter } = trx.getExecutor()
  if (adapter instanceof OneConnectionAdapter) adapter.connection.prepare(statement).run([])
  else await sql.raw(statement).execute(trx)
}
