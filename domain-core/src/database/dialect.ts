import { type Expression, PostgresAdapter, type RawBuilder, SqliteAdapter, sql } from 'kysely'
import type { Db } from './tables.ts'

/** What SQLite and PostgreSQL write differently. The pharmacy's PCs use SQLite; a host may use PostgreSQL. */
export type Dialect = 'sqlite' | 'postgres'

export const dialectOf = (db: Db): Dialect => {
  const { adapter } = db.getExecutor()
  if (adapter instanceof SqliteAdapter) return 'sqlite'
  if (adapter instanceof PostgresAdapter) return 'postgres'
  throw new Error('The core runs on SQLite or Postgres only.')
}

const onPostgres = (db: Db) => dialectOf(db) === 'postgres'

/** The names of a table's columns, in their order; empty when there is no such table. */
export const tableColumns = async (db: Db, table: string): Promise<string[]> => {
  const { rows } = onPostgres(db)
    ? await sql<{ name: string }>`select column_name as name from information_schema.columns
        where table_schema = current_schema() and table_name = ${table} order by ordinal_position`.execute(db)
    : await sql<{ name: string }>`select name from pragma_table_info(${table}) order by cid`.execute(db)
  return rows.map(({ name }) => name)
}

/** Compares a text column by its bytes, where a host may have made the table with the order of a language. */
export const byBytes = (db: Db, column: Expression<string>): RawBuilder<string> =>
  onPostgres(db) ? sql`${column} collate "C"` : sql`${column}`

/**
 * The row's place in its table. Every index holds it, so rows that several indexes find are told apart without reading them.
 */
export const placeOf = (db: Db, table: string): RawBuilder<unknown> =>
  sql.ref(`${table}.${onPostgres(db) ? 'ctid' : 'rowid'}`)

/** Keeps the planner from using an index on the column. */
export const unindexed = <T>(db: Db, column: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`${column}` : sql`+${column}`

export const least = <T extends number | string>(db: Db, a: Expression<T>, b: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`least(${a}, ${b})` : sql`min(${a}, ${b})`

export const greatest = <T extends number | string>(db: Db, a: Expression<T>, b: Expression<T>): RawBuilder<T> =>
  onPostgres(db) ? sql`greatest(${a}, ${b})` : sql`max(${a}, ${b})`

export const nullsAsOnSqlite = (db: Db, direction: 'asc' | 'desc'): RawBuilder<unknown> =>
  sql.raw(onPostgres(db) ? (direction === 'asc' ? 'asc nulls first' : 'desc nulls last') : direction)

/** A join that SQLite runs in the order in which it is written. */
export const joinInOrder = (db: Db): RawBuilder<unknown> => sql.raw(onPostgres(db) ? 'join' : 'cross join')

export const holdsText = (
  db: Db,
  haystack: Expression<string>,
  needle: string | Expression<string>,
): RawBuilder<boolean> =>
  onPostgres(db) ? sql`(position(${needle} in ${haystack}) > 0)` : sql`(instr(${haystack}, ${needle}) > 0)`

const ODD_CHARACTER = String.raw`(?<!\\)((?:\\\\)*)\\u(?:0000|d[89a-f][0-9a-f]{2})`

/** A column for `like` with a text in small letters. On SQLite `like` ignores case by itself, for the letters of English. */
export const anyCase = (db: Db, column: Expression<string>): Expression<string> =>
  onPostgres(db) ? sql`lower(${column})` : column

/** A list of texts of any length, bound as one value: `where('id', 'in', textsOf(db, ids))`. */
export const textsOf = (db: Db, texts: readonly string[]): RawBuilder<string> => textsIn(db, JSON.stringify(texts))

/**
 * The same for a list that is JSON already. PostgreSQL fails on the character zero and on half characters; nothing that is
 * recorded has one, nor the sign that takes its place here.
 */
export const textsIn = (db: Db, json: string): RawBuilder<string> =>
  onPostgres(db)
    ? sql`(select value from json_array_elements_text(
        cast(regexp_replace(${json}, ${sql.lit(ODD_CHARACTER)}, '\\1\\uffff', 'g') as json)) as listed (value))`
    : sql`(select value from json_each(${json}))`
