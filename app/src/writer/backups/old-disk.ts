/**
 * The records of another PC, read from its disk: of one that broke, say, whose drive was plugged into this PC. Its database
 * is copied and only the copy opened, so that the drive stays as it is, whatever state it is in.
 */
import { copyFile, mkdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { DEVICE_ID_META, type EntryRow, loggedEntryOf, SIGNED_COLUMNS } from '@corvessa/domain-core'
import type { EntryLog } from '@corvessa/domain-core/signed'
import type SqliteFile from 'better-sqlite3-multiple-ciphers'
import { openStrangeDatabase } from '../encrypted-database.ts'
import type { Pharmacy } from './backup-file.ts'
import { type Reading, RecoveryRefused } from './reading.ts'
import { keepRoomForSelling } from './room-for-selling.ts'

const RECOVER_EVERY = 200

/**
 * The files that SQLite keeps beside a database. The newest entries may be only in the write-ahead log. If the power failed
 * while all tables were made anew, the journal holds what the database has to be put back to.
 */
const BESIDE = ['-wal', '-journal']

export const openDisk = async (
  file: string,
  { pharmacyKey, scratch, store }: Pick<Pharmacy, 'pharmacyKey'> & { scratch: string; store: Pick<EntryLog, 'heads'> },
): Promise<Reading> => {
  const copy = path.join(scratch, 'pharmacy.db')
  let database: SqliteFile.Database | null = null
  const close = async () => {
    database?.close()
    await removeScratch(scratch)
  }
  try {
    await removeScratch(scratch)
    await mkdir(scratch, { recursive: true })
    const parts = [{ end: '', size: (await stat(file)).size }]
    for (const end of BESIDE) {
      const part = await stat(file + end).catch(unlessMissing)
      if (part) parts.push({ end, size: part.size })
    }
    await keepRoomForSelling(
      scratch,
      parts.reduce((sum, { size }) => sum + size, 0),
    )
    for (const { end } of parts) await copyFile(file + end, copy + end)
    try {
      database = openStrangeDatabase(copy, pharmacyKey)
    } catch {
      throw new RecoveryRefused('otherPharmacy')
    }
    if (!plainTable(database, 'entries', SIGNED_COLUMNS)) throw new RecoveryRefused('notData')
    return { ...readingOf(database, store), close }
  } catch (error) {
    await close().catch(() => {})
    throw error
  }
}

export const removeScratch = (scratch: string): Promise<void> => rm(scratch, { recursive: true, force: true })

const unlessMissing = (error: NodeJS.ErrnoException): void => {
  if (error.code !== 'ENOENT') throw error
}

const readingOf = (database: SqliteFile.Database, store: Pick<EntryLog, 'heads'>): Omit<Reading, 'close'> => {
  const deviceId = deviceIn(database)
  const whole: Chain[] = headsIn(database).map(({ deviceId, sequence }) => ({
    deviceId,
    table: 'entries',
    entries: sequence,
  }))
  const behindGaps = waitingIn(database)
  const chains = [...whole, ...(behindGaps ?? [])]
  let isPartly = behindGaps === null || behindGaps.some(chain => chain.deviceId === deviceId)

  /** Reads a PC's entries as far as the disk gives them, also those before the damage in the same page. */
  const pageAfter = ({ table, deviceId }: Chain, after: number) => {
    const page = database.prepare<[unknown, number], Record<string, unknown>>(
      `select ${SIGNED_COLUMNS.join(', ')} from ${table} where device_id = ? and sequence > ?
      order by sequence limit ${RECOVER_EVERY}`,
    )
    const rows: Record<string, unknown>[] = []
    try {
      for (const row of page.iterate(deviceId, after)) rows.push(row)
    } catch {
      isPartly = true
    }
    const last = rows.at(-1)?.sequence ?? after + 1
    if (Number.isSafeInteger(last) && (last as number) > after) return { rows, last: last as number }
    isPartly = true
    return { rows: [], last: after }
  }

  /** Behind damage it goes on with what follows the entries that are here: nobody else may have the newest ones. */
  const readOn = async (chain: Chain, after: number) => {
    const read = pageAfter(chain, after)
    const held = read.rows.length === 0 && (await store.heads()).find(head => head.deviceId === chain.deviceId)
    return held && held.sequence > after ? pageAfter(chain, held.sequence) : read
  }

  async function* batches(): AsyncGenerator<unknown[]> {
    for (const chain of chains) {
      for (let read = await readOn(chain, 0); read.rows.length > 0; read = await readOn(chain, read.last)) {
        yield read.rows.map(entryOf)
      }
    }
  }

  return {
    total: chains.reduce((sum, { entries }) => sum + entries, 0),
    deviceId,
    batches: batches(),
    partly: () => isPartly,
  }
}

/** The entries of a PC, or those of its entries that wait for others before them. */
interface Chain {
  deviceId: unknown
  table: string
  /** How many there are. */
  entries: number
}

/** Records that were damaged and mended keep all behind a gap there. Null when it can't be read. */
const waitingIn = (database: SqliteFile.Database): Chain[] | null => {
  const table = 'entries_waiting'
  try {
    if (!plainTable(database, table, SIGNED_COLUMNS)) return []
    const count = database.prepare<[unknown], number>(`select count(*) from ${table} where device_id = ?`).pluck()
    return headsIn(database, table).map(({ deviceId }) => ({ deviceId, table, entries: count.get(deviceId) ?? 0 }))
  } catch {
    return null
  }
}

/** Whether there is a plain table of this name with these columns. The file may come from anybody, with anything in it. */
const plainTable = (database: SqliteFile.Database, name: string, columns: readonly string[]): boolean => {
  const made = database
    .prepare<[string], { sql: string }>("select sql from sqlite_master where type = 'table' and name = ?")
    .get(name)
  if (!made || !/^\s*create table /i.test(made.sql)) return false
  const found = database
    .prepare<[string], { name: string; hidden: number }>('select name, hidden from pragma_table_xinfo(?)')
    .all(name)
  return found.every(({ hidden }) => hidden === 0) && columns.every(column => found.some(one => one.name === column))
}

const deviceIn = (database: SqliteFile.Database): string | null => {
  if (!plainTable(database, 'core_meta', ['key', 'value'])) return null
  const value = database.prepare('select value from core_meta where key = ?').pluck().get(DEVICE_ID_META)
  return typeof value === 'string' && value !== '' ? value : null
}

/** The newest entry of each PC. That takes one step in the index for each, however many entries there are. */
export const headsIn = (database: SqliteFile.Database, table = 'entries') => {
  const next = database.prepare<[unknown], { deviceId: unknown; sequence: number }>(`
    select device_id as deviceId, sequence from ${table}
    where device_id = (select min(device_id) from ${table} where device_id > ?) order by sequence desc limit 1`)
  const heads: { deviceId: unknown; sequence: number }[] = []
  for (let head = next.get(''); head; head = next.get(head.deviceId)) heads.push(head)
  return heads
}

/** A row that is no entry is handed on: the checks refuse it. */
const entryOf = (row: Record<string, unknown>): unknown => {
  try {
    return loggedEntryOf(row as EntryRow)
  } catch {
    return row
  }
}
