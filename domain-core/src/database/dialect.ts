import { type Expression, PostgresAdapter, type RawBuilder, SqliteAdapter, sql } from 'kysely'
import type { Db } from './tables.ts'

/** Where SQLite, which the pharmacy's PCs use, and PostgreSQL, which a host may use, say one thing differently. */
export type Dialect = 'sqlite' | 'postgres'

export const dialectOf = (db: Db): Dialect => {
  const { adapter } = db.getExecutor()
  if (adapter instanceof SqliteAdapter) return 'sqlite'
  if (adapter instanceof PostgresAdapter) return 'postgres'
  throw new Error('The core runs on SQLite or Postgres only.')
}

const onPostgres = (db: Db) => dialectOf(db) === 'postgres'

/** The names of a table's columns, in its order; none when there is no such table. */
export const tableColumns = async (db: Db, table: string): Promise<string[]> => {
  const { rows } = onPostgres(db)
    ? await sql<{ name: string }>`select column_name as name from information_schema.columns
        where table_schema = current_schema() and table_name = ${table} order by ordinal_position`.execute(db)
    : await sql<{ name: string }>`select name from pragma_table_info(${table}) order by cid`.execute(db)
  return rows.map(({ name }) => name)
}

/** A text column that a host may have made, with the language that its database sorts by. */
export const byBytes = (db: Db, column: Expression<string>): RawBuilder<string> =>
  onPostgres(db) ? sql`${column} collate "C"` : sql`${column}`

/** Where a row stands in its table: every index holds it, so that rows found by several are told apart without reading them. */
export const placeOf = (db: Db, table: string): RawBuilder<unknown> =>
  sql.ref(`${table}.${onPostgres(db) ? 'ctid' : 'rowid'}`)

/** A column that the planner must not look for an index on. */
export const unindexed = <T>(db: Db, column: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`${column}` : sql`+${column}`

export const least = <T extends number | string>(db: Db, a: Expression<T>, b: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`least(${a}, ${b})` : sql`min(${a}, ${b})`

export const greatest = <T extends number | string>(db: Db, a: Expression<T>, b: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`greatest(${a}, ${b})` : sql`max(${a}, ${b})`

export const nullsAsOnSqlite = (db: Db, direction: 'asc' | 'desc'): RawBuilder<unknown> =>
  sql.raw(onPostgres(db) ? (direction === 'asc' ? 'asc nulls first' : 'desc nulls last') : direction)

/** A join that SQLite's planner runs in the order written. */
export const joinInOrder = (db: Db): RawBuilder<unknown> => sql.raw(onPostgres(db) ? 'join' : 'cross join')

export const holdsText = (
  db: Db,
  haystack: Expression<string>,
  needle: string | Expression<string>,
): RawBuilder<boolean> =>
  onPostgres(db) ? sql`(position(${needle} in ${haystack}) > 0)` : sql`(instr(${haystack}, ${needle}) > 0)`

const ODD_CHARACTER = String.raw`(?<!\\)((?:\\\\)*)\\u(?:0000|d[89a-f][0-9a-f]{2})`

/** A text that `like` compares with small letters: SQLite takes the capitals of English for the same. */
export const anyCase = (db: Db, column: Expression<string>): Expression<string> =>
  onPostgres(db) ? sql`lower(${column})` : column

/** The texts of a list of any length, bound as one value. */
export const textsOf = (db: Db, texts: readonly string[]): RawBuilder<string> => textsIn(db, JSON.stringify(texts))

/**
 * The same for a list that is JSON already, as a prepared query binds it. PostgreSQL fails on zero and half characters, written
 * as JSON.stringify does: nothing recorded has them, nor what they are replaced by.
 */
export const textsIn = (db: Db, json: string): RawBuilder<string> =>
  onPostgres(db)
    ? sql`(select value from json_array_elements_text(
        cast(regexp_replace(${json}, ${sql.lit(ODD_CHARACTER)}, '\\1\\uffff', 'g') as json)) as listed (value))`
    : sql`(select value from json_each(${json}))`
