/**
 * Opens the records of a new PC, which may find others in their place. Those of its own pharmacy are its own from now on. Those
 * of another pharmacy would keep it from ever starting: they are put aside, since they may hold what no other PC has.
 */
import { existsSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { Database } from 'better-sqlite3-multiple-ciphers'
import { FOUND_RECORDS } from '../shared/found-records.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { putAside } from './put-aside.ts'

export const openRecordsHere = (file: string, hexKey: string): Database => {
  const found = path.join(path.dirname(file), FOUND_RECORDS)
  const open = () => {
    try {
      return openEncryptedDatabase(file, hexKey)
    } catch (error) {
      const isAnothers =
        error instanceof Error && 'code' in error && error.code === 'SQLITE_NOTADB' && existsSync(found)
      if (!isAnothers) throw error
      putAside(file)
      return openEncryptedDatabase(file, hexKey)
    }
  }
  const database = open()
  rmSync(found, { force: true })
  return database
}
