/** The database itself could not go on: never the fault of an entry, so the whole transaction falls. */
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

/** The same on PostgreSQL: connection lost, transaction given up, no room, no lock, shut down, system error, damaged. */
const POSTGRES_FAILURE = /^(08|40|53|57|58|XX)[0-9A-Z]{3}$|^55P03$/

const codeOf = (error: unknown): string =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : ''

export const isDatabaseFailure = (error: unknown): boolean => {
  const code = codeOf(error)
  return DATABASE_FAILURES.some(start => code.startsWith(start)) || POSTGRES_FAILURE.test(code)
}

/** PostgreSQL gave up waiting for somebody's lock. */
export const isAwaitedLock = (error: unknown): boolean => codeOf(error) === '55P03'

/** The row's key is another row's already. */
export const isTakenKey = (error: unknown): boolean =>
  ['SQLITE_CONSTRAINT_PRIMARYKEY', 'SQLITE_CONSTRAINT_UNIQUE', '23505'].includes(codeOf(error))
