import type { Dialect } from './dialect.ts'

/**
 * A table, described once: its row type and the statements that make it, on both databases, follow from that. There are four
 * column types, and no defaults, foreign keys or numbered columns: an insert names every value.
 */
export type SqlType = 'text' | 'integer' | 'bigint' | 'real'

export interface Column<T> {
  readonly sql: SqlType
  readonly nullable: boolean
  /** For the type check alone; never set. */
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
  /** The condition for the rows that the index holds, in SQL that both databases understand. */
  readonly where?: string
  /** Left out where the other database finds the same without an index. */
  readonly onlyOn?: Dialect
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
 * How SQLite stores the rows. `byKey`: a row is found in one step instead of two, and costs a page less to write, but each
 * further index holds the whole key. `asMade`: new rows go to the end, and a separate index finds them by key.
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
    // Indexes with a condition hold few rows, and so cost little.
    rows = unique.length === 0 && indexes.every(({ where }) => where !== undefined) ? 'byKey' : 'asMade',
  }: { unique?: readonly Index[]; indexes?: readonly Index[]; rows?: RowOrder } = {},
): Table<N, C> => ({ name, columns, key, unique, indexes, rows })

type ValueOf<C> = C extends Column<infer T> ? T : never

export type Row<T extends Table> = { [K in keyof T['columns']]: ValueOf<T['columns'][K]> }

/** The types of several tables, as the query builder needs them. */
export type SchemaOf<T extends Table> = { [E in T as E['name']]: Row<E> }

/** So that a host on PostgreSQL holds the same values as the pharmacy's PCs, and sorts them alike. */
const ON_POSTGRES: { readonly [Type in SqlType]?: string } = {
  // Sorted by character, whatever language the host was set up for.
  text: 'text collate "C"',
  // As wide as SQLite's: a PC whose clock is far off makes numbers that don't fit into a small one.
  integer: 'bigint',
}

/** The statements that make a table and its indexes, where they are missing. */
export const ddlOf = (made: Table, dialect: Dialect): string[] => [
  tableDdl(made, dialect),
  ...indexesOn(made, dialect).map(one => indexDdl(made, one)),
]

export const indexesOn = ({ indexes }: Table, dialect: Dialect): Index[] =>
  indexes.filter(({ onlyOn = dialect }) => onlyOn === dialect)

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
