import { EPOCH_META } from '../catalogue/contribution-pages.ts'
import { MANIFEST_META } from '../catalogue/master-catalogue/catalogue-copies.ts'
import {
  VERSION_META as CATALOGUE_VERSION_META,
  catalogueParts,
  SERIAL_META,
} from '../catalogue/master-catalogue/master-catalogue.ts'
import { isDamaged } from '../database/failure.ts'
import { reusingStatements, type SqliteConnection } from '../database/sqlite.ts'
import { type Table, tableDdl } from '../database/table.ts'
import { catalogueRelations, keptTables, logTables } from '../database/tables.ts'
import { entries, entriesWaiting, entryRow } from '../log/entries.ts'
import type { Entry } from '../log/entry.ts'
import { signedReports } from '../log/signed-reports.ts'
import { syncEvidence } from '../log/sync-evidence.ts'
import { retirementChecks } from '../oversight/retirements.ts'
import { AWAITING, KEPT_META } from './joining.ts'
import { VERSION_META } from './rebuild.ts'

/** So that damage costs little more than the rows that it spoils. */
const ROWS_AT_ONCE = 10_000
/** A power of two, as half of it is tried next. No table from the cloud has twice as many. */
const ROWS_TO_DAMAGE = 2 ** 19

const FROM_THE_CLOUD = [...keptTables, ...catalogueRelations].filter(
  table => table !== signedReports && table !== syncEvidence,
)

export interface RecordedCopy {
  /** Whether the log is whole: it has all entries of the old one, and no chain with a gap. */
  isWhole: boolean
  /** How many entries the PC had recorded, as far as that can be read; else 0. */
  ownEnd: number
}

/**
 * Copies all that isn't worked out from the log into an empty SQLite database, which is attached under the name `to`. The
 * first opening of that one works out the rest.
 *
 * Entries that can't be read are looked for among those that were `kept` elsewhere. If the log isn't whole then either, the PC
 * joins its pharmacy again with what it has. The entries behind a gap wait for the missing ones, as if they had been sent too
 * early.
 */
export const copyRecorded = async (
  connection: SqliteConnection,
  to: string,
  deviceId: string,
  kept: () => AsyncIterable<readonly Entry[]>,
): Promise<RecordedCopy> => {
  // Where years of entries can't be read, each is asked for by itself. With a statement each, the memory would run out.
  const { prepare } = reusingStatements(connection)
  const run = (sql: string, ...values: unknown[]) => prepare(sql).run(values).changes

  /** Answers how many rows were copied; null when one of them can't be read, and then there are none. */
  const copy = ({ name, columns }: Table, condition = 'true', ...values: unknown[]): number | null => {
    const listed = Object.keys(columns).map(column => `"${column}"`)
    return unlessUnreadable(() =>
      // One that was recorded twice, since an index lacked it, is copied once.
      run(
        `insert or ignore into ${to}."${name}" (${listed}) select ${listed} from main."${name}" where ${condition}`,
        ...values,
      ),
    )
  }

  /** Copies the rows before the first damage and behind the last. Answers whether these are all. */
  const copyToDamage = (table: Table): boolean => {
    if (copy(table) !== null) return true
    for (const end of ['asc', 'desc']) {
      const order = (table.rows === 'byKey' ? table.key : ['rowid']).map(column => `${column} ${end}`)
      let rows = 0
      for (let more = ROWS_TO_DAMAGE; more >= 1; more /= 2) {
        if (copy(table, `true order by ${order} limit ${rows + more}`) !== null) rows += more
      }
    }
    return false
  }

  let wasAllRead = true
  /** Answers how many could be read. */
  const copyBetween = (table: Table, first: number, last: number): number => {
    // After the last row of a range SQLite looks at the next page. A single row, sought by its number, needs only its own.
    const copied = first === last ? copy(table, 'rowid = ?', first) : copy(table, 'rowid between ? and ?', first, last)
    if (copied !== null) return copied
    if (first === last) {
      wasAllRead = false
      return 0
    }
    const middle = Math.floor((first + last) / 2)
    return copyBetween(table, first, middle) + copyBetween(table, middle + 1, last)
  }

  const read = <T>(sql: string, ...values: unknown[]): T | null => unlessUnreadable(() => prepare(sql).get(values) as T)

  /** Copies each row that can be read. Answers whether these are all. */
  const copyReadable = (table: Table): boolean => {
    const sizeBy = (rows: string, how: string) =>
      read<{ rows: number | null; last: number }>(
        `select ${rows} as rows, coalesce(max(rowid), 0) as last from main."${table.name}" ${how}`,
      )
    // An index knows how many there are also when some can't be read. Where they end, the table's last page knows best.
    const size = sizeBy('count(*)', '') ?? sizeBy('count(*)', 'not indexed')
    const end = sizeBy('null', 'not indexed')
    const last = end?.last ?? size?.last ?? Number.POSITIVE_INFINITY
    wasAllRead = end !== null
    let copied = 0
    for (let first = 1; first <= last; first += ROWS_AT_ONCE) {
      const found = copyBetween(table, first, Math.min(first + ROWS_AT_ONCE - 1, last))
      if (found === 0 && last === Number.POSITIVE_INFINITY) break
      copied += found
    }
    // An index may also lack some that the table has.
    return wasAllRead && copied >= (size?.rows ?? Number.POSITIVE_INFINITY)
  }

  /**
   * Takes the entries that couldn't be copied from those that were kept. An index of the old log names them, or another one if
   * that can't be read either. If none can, it takes all. Answers whether nothing is missing any more.
   */
  const fillGaps = async (): Promise<boolean> => {
    const notCopied = (id: string) =>
      unlessUnreadable(() =>
        prepare(`select ${id} as id from main.entries where ${id} not in (select id from ${to}.entries)`).all([]),
      ) as { id: string }[] | null
    const named = notCopied('id') ?? notCopied("device_id || '-' || sequence")
    const missing = named && new Set(named.map(({ id }) => id))
    if (missing?.size === 0) return true
    const columns = Object.keys(entries.columns) as (keyof typeof entries.columns)[]
    const add = prepare(`
      insert or ignore into ${to}.entries (${columns}) values (${columns.map(() => '?')})`)
    run('begin')
    for await (const found of kept()) {
      for (const entry of found) {
        if (missing && !missing.delete(entry.id)) continue
        const row = entryRow(entry)
        add.run(columns.map(column => row[column]))
      }
      if (missing?.size === 0) break
    }
    run('commit')
    return missing?.size === 0
  }

  for (const table of [...logTables, ...keptTables, ...catalogueRelations]) {
    run(tableDdl(table, 'sqlite').replace(`"${table.name}"`, `${to}.$&`))
  }
  const hasAllEntries = copyReadable(entries) || (await fillGaps())
  copyReadable(entriesWaiting)
  for (const table of [signedReports, syncEvidence]) copy(table)
  if (copy(retirementChecks) === null) {
    run(`insert into ${to}.retirement_checks select id, 0 from ${to}.entries where type = 'deviceRetired'`)
  }
  const spoilt = FROM_THE_CLOUD.filter(table => !copyToDamage(table))
  if (spoilt.length > 0) {
    // The next opening makes the Master Catalogue anew from its parts. If one of them is spoilt, all of it comes again, as on a
    // new PC, and until then people sell with the rest.
    const due = [CATALOGUE_VERSION_META, EPOCH_META, ...(spoilt.includes(catalogueParts) ? [MANIFEST_META] : [])]
    for (const key of due) run(`delete from ${to}.core_meta where key = '${key}'`)
    // Else the older copy that comes with the program would take the place of this one. Parts of a newer one may be there too.
    run(`
      insert or ignore into ${to}.core_meta
      select '${SERIAL_META}', min(serial) from ${to}.catalogue_parts having min(serial) is not null`)
  }
  run(`delete from ${to}.core_meta where key = '${VERSION_META}'`)

  run(`delete from ${to}.entries_waiting where id in (select id from ${to}.entries)`)
  run(`
    insert into ${to}.entries_waiting
    select entry.* from ${to}.entries as entry join (
      select device_id, min(sequence) as gap from (
        select device_id, sequence, previous_hash, row_number() over chain as place, lag(hash) over chain as before
        from ${to}.entries window chain as (partition by device_id order by sequence)
      ) where sequence <> place or previous_hash is not before group by device_id
    ) as broken on entry.device_id = broken.device_id and entry.sequence >= broken.gap`)
  const waiting = run(`delete from ${to}.entries where id in (select id from ${to}.entries_waiting)`)
  const isWhole = hasAllEntries && waiting === 0
  if (!isWhole) run(`insert or replace into ${to}.core_meta values ('${KEPT_META}', '${AWAITING}')`)
  const ends = ['main.entries', `${to}.entries`, `${to}.entries_waiting`].map(
    table =>
      read<{ end: number | null }>(`select max(sequence) as end from ${table} where device_id = ?`, deviceId)?.end ?? 0,
  )
  return { isWhole, ownEnd: Math.max(...ends) }
}

/** Null when a part can't be read. If that is the list of tables, some seem not to be there. */
const unlessUnreadable = <T>(read: () => T): T | null => {
  try {
    return read()
  } catch (error) {
    if (isDamaged(error) || (error as { code?: unknown }).code === 'SQLITE_ERROR') return null
    throw error
  }
}
