import type SqliteFile from 'better-sqlite3-multiple-ciphers'
import { failureName } from '../shared/failure-name.ts'
import { nextTurn, openPace } from './pace.ts'

const LOOK_EVERY_MS = 2000
/** The pages of some hundred sales. */
const MOST_PAGES_WAITING = 10_000

/**
 * What is recorded is flushed to a log first, and later copied from there into the database. SQLite does that within
 * whatever is recorded next, and every twelfth sale would take several times as long: here it is done once nobody has
 * recorded anything for a moment.
 */
export const copyWhenQuiet = (database: SqliteFile.Database): void => {
  database.pragma(`wal_autocheckpoint = ${MOST_PAGES_WAITING}`)
  const changes = database.prepare('select total_changes()').pluck()
  let seen = changes.get()
  let copied: unknown
  const timer = setInterval(() => {
    if (!database.open) return clearInterval(timer)
    const now = changes.get()
    const isQuiet = now === seen
    seen = now
    if (!isQuiet || now === copied || database.inTransaction) return
    copied = now
    copyLog(database)
  }, LOOK_EVERY_MS).unref()
}

/** In entries that were taken in. */
const COPIED_AT_ONCE = { least: 50, first: 200, most: 2000 }

/** Years of entries come in without a quiet moment: they are copied between their parts, or a sale would have to in the end. */
export const copyBetweenParts = (copy: () => void): ((taken: number) => Promise<void>) => {
  const pace = openPace(COPIED_AT_ONCE)
  let waiting = 0
  return async taken => {
    waiting += taken
    if (waiting < pace.amount) return
    const copied = waiting
    waiting = 0
    await nextTurn()
    await pace.timed(copied, copy)
  }
}

export const copyLog = (database: SqliteFile.Database): void => {
  if (database.inTransaction) return
  try {
    database.pragma('wal_checkpoint(PASSIVE)')
  } catch (error) {
    // The entries are safe in the write-ahead log, and are copied another time.
    console.error("writer: couldn't copy the log into the database", failureName(error))
  }
}
