import { isDamaged } from '@corvessa/domain-core'
import { type PlainMessageKey, t } from '../shared/texts/index.ts'

/** The text for a database that can't be opened, by how SQLite's code begins; the first that fits counts. */
const REASONS: Record<string, PlainMessageKey> = {
  SQLITE_NOTADB: 'startup.database.notOurs',
  SQLITE_CORRUPT: 'startup.database.damaged',
  SQLITE_FULL: 'startup.database.diskFull',
  SQLITE_IOERR_SHMSIZE: 'startup.database.diskFull', // there was no room for the file that it makes at its opening
  SQLITE_BUSY: 'startup.database.inUse',
  SQLITE_CANTOPEN: 'startup.database.disk',
  // A part of the file that the disk doesn't give back is mended as damage is.
  SQLITE_IOERR_READ: 'startup.database.damaged',
  SQLITE_IOERR_SHORT_READ: 'startup.database.damaged',
  SQLITE_IOERR_DATA: 'startup.database.damaged',
  SQLITE_IOERR_CORRUPTFS: 'startup.database.damaged',
  SQLITE_IOERR: 'startup.database.disk',
  SQLITE_READONLY: 'startup.database.disk',
}

/** The disk has no room for a copy of damaged records. */
export class NoRoomToMend extends Error {
  override readonly name = 'NoRoomToMend'
  /** So many bytes more would have to be free. */
  readonly missing: number

  constructor(missing: number) {
    super(`${missing} bytes are missing.`)
    this.missing = missing
  }
}

const GB = 1_000_000_000

export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && ['ENOSPC', 'SQLITE_FULL'].includes(String(error.code))

/** What went wrong: a sentence for the person at the counter, and the error's own text for whoever helps them. */
export const whyNotOpened = (error: unknown): string => {
  if (error instanceof NoRoomToMend) {
    return t('startup.database.noRoomToMend', { room: (Math.ceil((10 * error.missing) / GB) / 10).toString() })
  }
  if (!(error instanceof Error)) return String(error)
  const code = 'code' in error ? String(error.code) : ''
  const known = Object.entries(REASONS).find(([beginning]) => code.startsWith(beginning))?.[1]
  // A full disk they can mend themselves, and damage the next start.
  if (known && (known === 'startup.database.diskFull' || isDamaged(error))) return t(known)
  return `${known ? t(known) : error.name}: ${error.message}`
}
