/** Failures of the database itself. They are never an entry's fault, and fail the whole transaction. */
const DATABASE_FAILURES = [
  'SQLITE_BUSY',
  'SQLITE_LOCKED',
  'SQLITE_FULL',
  'SQLITE_NOMEM',
  'SQLITE_IOERR',
  'SQLITE_CORRUPT',
  'SQLITE_NOTADB',
  'SQLITE_CANTOPEN',
  'SQLITE_READONLY',
  'SQLITE_INTERRUPT',
  'SQLITE_PROTOCOL',
]

/**
 * The same for PostgreSQL: connection lost, transaction given up, no room, lock not got, shut down, system error, damaged.
 */
const POSTGRES_FAILURE = /^(08|40|53|57|58|XX)[0-9A-Z]{3}$|^55P03$/

const codeOf = (error: unknown): string =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : ''

export const isDatabaseFailure = (error: unknown): boolean => {
  const code = codeOf(error)
  return DATABASE_FAILURES.some(start => code.startsWith(start)) || POSTGRES_FAILURE.test(code)
}

/** A part of an SQLite database is no longer what was written, or the disk doesn't give it back. */
export const isDamaged = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB|IOERR_(READ|SHORT_READ|DATA|CORRUPTFS)$)/.test(codeOf(error))

/** PostgreSQL gave up waiting for a lock. */
export const isAwaitedLock = (error: unknown): boolean => codeOf(error) === '55P03'

/** There is a row with this key already. */
export const isTakenKey = (error: unknown): boolean =>
  ['SQLITE_CONSTRAINT_PRIMARYKEY', 'SQLITE_CONSTRAINT_UNIQUE', '23505'].includes(codeOf(error))
