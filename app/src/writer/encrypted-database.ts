import { existsSync } from 'node:fs'
import SqliteFile from 'better-sqlite3-multiple-ciphers'

/**
 * Opens the pharmacy's records with their key; a missing file is made. The connection keeps the file for
 * itself until it is closed. The cipher is the library's own default, because files on every PC are written
 * with it.
 */
export const openEncryptedDatabase = (path: string, hexKey: string): SqliteFile.Database =>
  forRecording(openWithKey(path, hexKey))

/** The same for records that may be damaged. If the list of their tables is, those that stand before the damage are there. */
export const openDamagedDatabase = (path: string, hexKey: string): SqliteFile.Database =>
  forRecording(openWithKey(path, hexKey, {}, readFirstOfDamaged))

/** Only for reading. */
export const lookIntoDamagedDatabase = (path: string, hexKey: string): SqliteFile.Database =>
  openWithKey(path, hexKey, { readonly: true }, readFirstOfDamaged)

const forRecording = (database: SqliteFile.Database): SqliteFile.Database => {
  try {
    database.pragma('locking_mode = EXCLUSIVE')
    database.pragma('journal_mode = WAL')
    // The driver's default for WAL leaves a commit unflushed, and a power cut would take the last sale with it.
    database.pragma('synchronous = FULL')
    database.pragma('foreign_keys = ON')
    // Else a long change or sort goes into temporary files, which the cipher leaves as plain text.
    database.pragma('temp_store = MEMORY')
    // The cipher's library would write zeros over all that is deleted. Without the key nobody can tell the difference.
    database.pragma('secure_delete = OFF')
    // In KiB. A sale touches a hundred pages: after years of trading they don't fit the driver's default, and each page
    // that is read again is deciphered again.
    database.pragma('cache_size = -65536')
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

/** A copy of another PC's records, for reading. Nothing that a stranger may have put into them runs. */
export const openStrangeDatabase = (path: string, hexKey: string): SqliteFile.Database => {
  // If the power cut a change short, SQLite takes it back when the database is next opened, but only for writing.
  if (existsSync(`${path}-journal`)) openWithKey(path, hexKey).close()
  const database = openWithKey(path, hexKey, { readonly: true, fileMustExist: true })
  database.pragma('trusted_schema = OFF')
  return database
}

/** The first read under the key: a wrong one fails here. */
const readFirst = (database: SqliteFile.Database): void => {
  database.prepare('select count(*) from sqlite_master').get()
}

const readFirstOfDamaged = (database: SqliteFile.Database): void => {
  database.unsafeMode() // else SQLite doesn't heed the next line
  database.pragma('writable_schema = ON')
  database.prepare('select 1 from sqlite_master').get()
}

const openWithKey = (
  path: string,
  hexKey: string,
  options?: SqliteFile.Options,
  read = readFirst,
): SqliteFile.Database => {
  // Checked before anything else: the key becomes part of a statement, and a bad one must make no file.
  if (!/^[0-9a-f]{64}$/.test(hexKey)) throw new Error('The database key must be 32 bytes of hex.')
  const database = new SqliteFile(path, options)
  try {
    database.pragma(`hexkey = '${hexKey}'`)
    read(database)
    return database
  } catch (error) {
    database.close()
    throw error
  }
}
