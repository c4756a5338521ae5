import { nextTurn } from '@corvessa/domain-core'
import type SqliteFile from 'better-sqlite3-multiple-ciphers'
import { failureName } from '../shared/failure-name.ts'
import { openPace } from './pace.ts'

const LOOK_EVERY_MS = 2000
/** The pages of some hundred sales. */
const MOST_PAGES_WAITING = 10_000

/**
 * Copies SQLite's write-ahead log into the database once nobody has recorded anything for a moment. By itself, SQLite would do
 * it as part of whatever is recorded next, and every twelfth sale would take several times as long.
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

/**
 * For years of entries that come in without a quiet moment: copies the write-ahead log between their parts, or in the end a
 * sale would have to. The function that it answers is called after each part, with its number of entries.
 */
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
