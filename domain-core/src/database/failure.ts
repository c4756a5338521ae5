/** The database itself could not go on: never the fault of an entry, so the whole transaction falls. */
export const DATABASE_FAILURES = [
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

export const isDatabaseFailure = (error: unknown): boolean => {
  const code = error instanceof Error && 'code' in error ? error.code : null
  return typeof code === 'string' && DATABASE_FAILURES.some(start => code.startsWith(start))
}
