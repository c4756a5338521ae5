/**
 * Records that made room for others stay beside them under another name, since they may hold what nobody else has. They go once
 * the log has as many entries as they have.
 */
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { EntryLog } from '@corvessa/domain-core/signed'
import type { Database } from 'better-sqlite3-multiple-ciphers'
import { BESIDE_DATABASE } from '../shared/database-files.ts'
import { headsIn } from './backups/old-disk.ts'
import { lookIntoDamagedDatabase } from './encrypted-database.ts'

const namedAs = (file: string, number: number | string): string => {
  const { dir, name, ext } = path.parse(file)
  return path.join(dir, `${name}-unopened-${number}${ext}`)
}

/** The copy of damaged records that is to take their place, in a folder of its own. */
export const copyOf = (file: string): string => path.join(path.dirname(file), 'mending', path.basename(file))

export const removeCopy = (file: string): void =>
  // Windows may still be scanning what was written there.
  rmSync(path.dirname(copyOf(file)), { recursive: true, force: true, maxRetries: 10 })

/**
 * Renames the records and the files beside them, and answers their new name. The records come last: as long as they are there,
 * the next start tries again. If one can't be renamed, the others get their names back, for the newest entries may be in a file
 * beside the records.
 */
export const putAside = (file: string): string => {
  let number = 1
  while (existsSync(namedAs(file, number))) number++
  const aside = namedAs(file, number)
  const renamed: string[] = []
  try {
    for (const end of [...BESIDE_DATABASE, '']) {
      if (!existsSync(file + end)) continue
      renameSync(file + end, aside + end)
      renamed.push(end)
    }
  } catch (error) {
    for (const end of renamed) renameSync(aside + end, file + end)
    throw error
  }
  console.log(`writer: put the records aside as ${path.basename(aside)}`)
  return aside
}

/**
 * Deletes the records that were put aside and are no longer needed. Those that can't be looked through stay. To be called while
 * the records are open, so that no other copy of the program needs what it deletes.
 */
export const dropNeedless = async (file: string, hexKey: string, log: Pick<EntryLog, 'read'>): Promise<void> => {
  removeCopy(file)
  const [start = '', end = ''] = path.basename(namedAs(file, '*')).split('*')
  const names = readdirSync(path.dirname(file)).filter(name => name.startsWith(start) && name.endsWith(end))
  for (const aside of names.map(name => path.join(path.dirname(file), name))) {
    if (!(await isHeld(aside, hexKey, log).catch(() => false))) continue
    for (const end of [...BESIDE_DATABASE, '']) rmSync(aside + end, { force: true })
    console.log(`writer: deleted ${path.basename(aside)}, since the log has all of it`)
  }
}

const isHeld = async (aside: string, hexKey: string, log: Pick<EntryLog, 'read'>): Promise<boolean> => {
  const database = lookIntoDamagedDatabase(aside, hexKey)
  try {
    // Nobody else may have those that wait behind a gap.
    for (const table of ['entries', 'entries_waiting']) {
      for (const { deviceId, sequence } of headsIn(database, table)) {
        const newest = newestReadable(database, table, deviceId, sequence)
        if (!newest) return false
        // Each entry names the one before it: who has this one has all of them.
        const [held] = await log.read(String(deviceId), newest.sequence - 1, 1)
        if (held?.hash !== newest.hash) return false
        // The newest ones can't be read here now. As long as the log lacks them, this may be all that is left of them.
        if ((await log.read(String(deviceId), sequence - 1, 1)).length === 0) return false
      }
    }
    return true
  } finally {
    database.close()
  }
}

/** Damage takes some hundred entries at most. */
const MOST_UNREADABLE = 5000

const newestReadable = (database: Database, table: string, deviceId: unknown, newest: number) => {
  const hashAt = database.prepare(`select hash from ${table} where device_id = ? and sequence = ?`).pluck()
  for (let sequence = newest; sequence > Math.max(0, newest - MOST_UNREADABLE); sequence--) {
    try {
      const hash = hashAt.get(deviceId, sequence)
      if (typeof hash === 'string') return { sequence, hash }
    } catch (error) {
      // A disk that fails now may give the page back another time.
      if ((error as { code?: unknown }).code !== 'SQLITE_CORRUPT') throw error
    }
  }
  return null
}
