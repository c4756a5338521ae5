import { contributionPages } from '../catalogue/contribution-pages.ts'
import { catalogueParts } from '../catalogue/master-catalogue/master-catalogue.ts'
import { isDamaged } from '../database/failure.ts'
import type { SqliteConnection } from '../database/sqlite.ts'
import { type Table, tableDdl } from '../database/table.ts'
import { catalogueRelations } from '../database/tables.ts'
import { coreMeta } from '../log/core-meta.ts'
import { entries, entriesWaiting } from '../log/entries.ts'
import { signedReports } from '../log/signed-reports.ts'
import { syncEvidence } from '../log/sync-evidence.ts'
import { retirementChecks } from '../oversight/retirements.ts'
import { AWAITING, KEPT_META } from './joining.ts'
import { VERSION_META } from './rebuild.ts'

/** So that damage costs little more than the rows that it spoils. */
const ROWS_AT_ONCE = 10_000

/** What came from the cloud, and how much of it is here. If a part can't be read, all of it comes again, as on a new PC. */
const FROM_THE_CLOUD = [catalogueParts, contributionPages, ...catalogueRelations, coreMeta]

/**
 * Copies all that isn't worked out from the log into an empty SQLite database, which is attached under the name `to`. The
 * first opening of that one works out the rest.
 *
 * Answers whether the log is whole there: all entries of the old one, and no chain with a gap. If it isn't, the PC joins its
 * pharmacy again with what it has. The entries behind a gap wait for the missing ones, as if they had been sent too early.
 */
export const copyRecorded = (connection: SqliteConnection, to: string): boolean => {
  const run = (sql: string) => connection.prepare(sql).run([]).changes

  /** Answers how many rows were copied; null when one of them can't be read, and then there are none. */
  const copy = ({ name, columns }: Table, condition = 'true'): number | null => {
    const listed = Object.keys(columns).map(column => `"${column}"`)
    return unlessUnreadable(() =>
      run(`insert into ${to}."${name}" (${listed}) select ${listed} from main."${name}" where ${condition}`),
    )
  }

  const copyEntries = (first: number, last: number): number => {
    const copied = copy(entries, `rowid between ${first} and ${last}`)
    if (copied !== null || first === last) return copied ?? 0
    const middle = Math.floor((first + last) / 2)
    return copyEntries(first, middle) + copyEntries(middle + 1, last)
  }

  for (const table of [entries, entriesWaiting, retirementChecks, signedReports, syncEvidence, ...FROM_THE_CLOUD]) {
    run(tableDdl(table, 'sqlite').replace(`"${table.name}"`, `${to}.$&`))
  }
  const { count, last } = sizeOfLog(connection)
  let copied = 0
  for (let first = 1; first <= last; first += ROWS_AT_ONCE) {
    copied += copyEntries(first, Math.min(first + ROWS_AT_ONCE - 1, last))
  }
  for (const table of [entriesWaiting, signedReports, syncEvidence]) copy(table)
  if (copy(retirementChecks) === null) {
    run(`insert into ${to}.retirement_checks select id, 0 from ${to}.entries where type = 'deviceRetired'`)
  }
  if (!FROM_THE_CLOUD.every(table => copy(table) !== null)) {
    for (const { name } of FROM_THE_CLOUD) run(`delete from ${to}."${name}"`)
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
  const isWhole = copied === count && waiting === 0
  if (!isWhole) run(`insert or replace into ${to}.core_meta values ('${KEPT_META}', '${AWAITING}')`)
  return isWhole
}

interface SizeOfLog {
  count: number | null
  /** The number of the last row. */
  last: number
}

/** An index knows it also when the last rows can't be read. */
const sizeOfLog = (connection: SqliteConnection): SizeOfLog => {
  const sizeBy = (how: string) => () =>
    connection.prepare(`select count(*) as count, coalesce(max(rowid), 0) as last from main.entries ${how}`).get([])
  const size = unlessUnreadable(sizeBy('indexed by entries_replay_order')) ?? unlessUnreadable(sizeBy('not indexed'))
  return (size as SizeOfLog | null) ?? { count: null, last: 0 }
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
