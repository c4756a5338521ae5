import type { Dialect } from './dialect.ts'

/**
 * A table is data: from one record come its row type, for the query builder, and its DDL, for both databases.
 * Only four column types exist, and no table has a default, a foreign key or a numbered column:
 * whoever inserts a row writes every value of it.
 */
export type SqlType = 'text' | 'integer' | 'bigint' | 'real'

export interface Column<T> {
  readonly sql: SqlType
  readonly nullable: boolean
  /** Carries the type only; never set. */
  readonly value?: T
}

export const text: Column<string> = { sql: 'text', nullable: false }
/** Small whole numbers: flags, places in a list, counts. */
export const integer: Column<number> = { sql: 'integer', nullable: false }
/** Money, quantities, instants, sequences. */
export const bigint: Column<number> = { sql: 'bigint', nullable: false }
export const real: Column<number> = { sql: 'real', nullable: false }
export const orNull = <T>(column: Column<T>): Column<T | null> => ({ sql: column.sql, nullable: true })

export type Columns = Readonly<Record<string, Column<string | number> | Column<string | number | null>>>

export interface Index {
  readonly name: string
  /** Column names, or expressions in parentheses. */
  readonly on: readonly string[]
  /** The rows it holds, as SQL that both databases read alike. */
  readonly where?: string
}

export interface Table<N extends string = string, C extends Columns = Columns> {
  readonly name: N
  readonly columns: C
  readonly key: readonly string[]
  readonly unique: readonly Index[]
  readonly indexes: readonly Index[]
  readonly rows: RowOrder
}

/**
 * How SQLite lays the rows. `byKey`, a row is found in one step instead of two and writes a page less, but each further index
 * holds the whole key. `asMade`, whatever is new stands at the end, and an index of its own finds rows by their key.
 */
export type RowOrder = 'byKey' | 'asMade'

export const index = (name: string, on: readonly string[], where?: string): Index =>
  where === undefined ? { name, on } : { name, on, where }

export const table = <const N extends string, C extends Columns>(
  name: N,
  columns: C,
  key: readonly (keyof C & string)[],
  {
    unique = [],
    indexes = [],
    // An index of few rows costs little.
    rows = unique.length === 0 && indexes.every(({ where }) => where !== undefined) ? 'byKey' : 'asMade',
  }: { unique?: readonly Index[]; indexes?: readonly Index[]; rows?: RowOrder } = {},
): Table<N, C> => ({ name, columns, key, unique, indexes, rows })

type ValueOf<C> = C extends Column<infer T> ? T : never

/** A row of the table, as it is read and written. */
export type Row<T extends Table> = { [K in keyof T['columns']]: ValueOf<T['columns'][K]> }

/** The query builder's view of a union of tables. */
export type SchemaOf<T extends Table> = { [E in T as E['name']]: Row<E> }

/** So that a host on PostgreSQL holds what the pharmacy's PCs do, and sorts it alike. */
const ON_POSTGRES: { readonly [Type in SqlType]?: string } = {
  // By its characters, whatever language the host was set up for.
  text: 'text collate "C"',
  // SQLite's is as wide: a PC whose clock is wildly off makes numbers that no small one holds.
  integer: 'bigint',
}

/** The statements that make a table and its indexes where they are missing, in order. */
export const ddlOf = (made: Table, dialect: Dialect): string[] => [
  tableDdl(made, dialect),
  ...made.indexes.map(one => indexDdl(made, one)),
]

export const tableDdl = (made: Table, dialect: Dialect): string => {
  const typeOf = ({ sql }: Column<unknown>) => (dialect === 'postgres' ? (ON_POSTGRES[sql] ?? sql) : sql)
  const columns = Object.entries(made.columns).map(
    ([name, column]) =>
      `"${name}" ${typeOf(column)}${column.nullable ? '' : ' not null'}${made.key.length === 1 && made.key[0] === name ? ' primary key' : ''}`,
  )
  const key = made.key.length > 1 ? [`constraint "${made.name}_pk" primary key ${listed(made.key)}`] : []
  const unique = made.unique.map(({ name, on }) => `constraint "${name}" unique ${listed(on)}`)
  return `create table if not exists "${made.name}" (${[...columns, ...key, ...unique].join(', ')})${dialect === 'sqlite' && made.rows === 'byKey' ? ' without rowid' : ''}`
}

export const indexDdl = ({ name: table }: Table, { name, on, where }: Index): string =>
  `create index if not exists "${name}" on "${table}" ${listed(on)}${where === undefined ? '' : ` where ${where}`}`

const listed = (columns: readonly string[]) =>
  `(${columns.map(column => (column.startsWith('(') ? column : `"${column}"`)).join(', ')})`
