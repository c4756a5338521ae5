/**
 * Opens the records of a new PC, which may find others in their place. Those of its own pharmacy are its own from now on. Those
 * of another pharmacy would keep it from ever starting: they are put aside, since they may hold what no other PC has.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { Database } from 'better-sqlite3-multiple-ciphers'
import { BESIDE_DATABASE } from '../shared/database-files.ts'
import { FOUND_RECORDS } from '../shared/found-records.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'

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

/** A name for the records that no file has yet. */
export const nameAside = (file: string): string => {
  const { dir, name, ext } = path.parse(file)
  let number = 1
  const aside = () => path.join(dir, `${name}-unopened-${number}${ext}`)
  while (existsSync(aside())) number++
  return aside()
}

/**
 * Renames the records and the files beside them. The records come last: as long as they are there, the next start tries again.
 */
export const putAside = (file: string): void => {
  const aside = nameAside(file)
  for (const end of [...BESIDE_DATABASE, '']) if (existsSync(file + end)) renameSync(file + end, aside + end)
  console.log(`writer: put aside records that couldn't be opened, as ${path.basename(aside)}`)
}
