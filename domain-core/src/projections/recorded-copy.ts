import type { SqliteConnection } from '../database/sqlite.ts'
import { catalogueRelations, keptTables, logTables } from '../database/tables.ts'
import { VERSION_META } from './rebuild.ts'

/**
 * Copies all that isn't worked out from the log into an empty SQLite database, which is attached under the name `to`. The
 * first opening of that one works out the rest. Throws when a part can't be read.
 */
export const copyRecorded = (connection: SqliteConnection, to: string): void => {
  const run = (sql: string) => connection.prepare(sql).run([])
  run('begin')
  for (const { name } of [...logTables, ...keptTables, ...catalogueRelations]) {
    const made = connection.prepare('select sql from sqlite_master where name = ?').get([name]) as { sql: string }
    run(made.sql.replace(/^create table /i, `create table ${to}.`))
    // Without a condition SQLite would copy the old indexes too, and these may be damaged.
    run(`insert into ${to}."${name}" select * from main."${name}" where true`)
  }
  run(`delete from ${to}.core_meta where key = '${VERSION_META}'`)
  run('commit')
}
