import { sql } from 'kysely'
import { isDatabaseFailure } from './failure.ts'
import { prepared } from './prepared.ts'
import { partTakenBack } from './remembered.ts'
import type { Transaction } from './tables.ts'

/**
 * Runs the work. If it throws, its own writes alone are taken back, and the error is thrown on. Names may repeat and nest:
 * the innermost savepoint of a name counts.
 */
export const underSavepoint = async <T>(trx: Transaction, name: string, work: () => Promise<T>): Promise<T> => {
  const { open, release, rollBack } = savepointOf(name)
  await open(trx, {})
  try {
    const done = await work()
    await release(trx, {})
    return done
  } catch (error) {
    partTakenBack(trx)
    try {
      await rollBack(trx, {})
      await release(trx, {})
    } catch (rollbackError) {
      // A full disk ends the whole transaction, and its savepoints with it: that failure is the one to tell.
      throw isDatabaseFailure(error) ? error : rollbackError
    }
    throw error
  }
}

const makeSavepoint = (name: string) => {
  const say = (statement: string) =>
    prepared((db, _: object) => ({ compile: () => sql.raw(`${statement} "${name}"`).compile(db) }))
  return { open: say('savepoint'), release: say('release savepoint'), rollBack: say('rollback to savepoint') }
}

const savepoints = new Map<string, ReturnType<typeof makeSavepoint>>()

const savepointOf = (name: string) => {
  const savepoint = savepoints.get(name) ?? makeSavepoint(name)
  savepoints.set(name, savepoint)
  return savepoint
}
