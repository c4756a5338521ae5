/**
 * What every list asks of the database: the rows of one page, how many there are in all, and which of them have a word.
 *
 * Short lists page by offset. A list that grows while it is read, such as sales, pages by keyset: the cursor holds the last
 * row's keys, so that new rows neither repeat nor hide any.
 */
import { type Expression, type RawBuilder, type SelectQueryBuilder, sql } from 'kysely'
import { isWholeNumber } from './checks.ts'
import type { ListPage } from './lists.ts'
import { refuse } from './refusal.ts'

type KeyValue = number | string

interface Key {
  readonly of: Expression<KeyValue>
  readonly type: 'number' | 'text'
}

export interface Keyset {
  readonly direction: 'asc' | 'desc'
  /** Together they make the order unique: the last is a value that no other row of the list has. */
  readonly keys: readonly Key[]
}

/** For whole numbers. */
export const numberKey = (of: Expression<number>): Key => ({ of, type: 'number' })

export const textKey = (of: Expression<string>): Key => ({ of, type: 'text' })

export const noSuchPage = (): never => refuse('invalidFilter', "That isn't a page of this list.")

const isFirstPage = (after: unknown) => after === undefined || after === null || after === ''

export const readOffset = (after: unknown): number => {
  if (isFirstPage(after)) return 0
  const offset = typeof after === 'string' ? Number(after) : null
  return isWholeNumber(offset, 0) ? offset : noSuchPage()
}

/** Makes a page of `limit + 1` rows that were read. If the last of them is there, another page follows. */
export const offsetPage = <Row>(rows: readonly Row[], offset: number, limit: number, total: number): ListPage<Row> => ({
  rows: rows.slice(0, limit),
  next: rows.length > limit ? String(offset + limit) : null,
  total,
})

export const readKeyset = (after: unknown, { keys }: Keyset): KeyValue[] | null => {
  if (isFirstPage(after)) return null
  const values = typeof after === 'string' ? parsedList(after) : null
  if (values?.length !== keys.length) return noSuchPage()
  return keys.map(({ type }, place) => {
    const value = values[place]
    if (type === 'text') return typeof value === 'string' ? value : noSuchPage()
    return Number.isSafeInteger(value) ? Number(value) : noSuchPage()
  })
}

const parsedList = (json: string): unknown[] | null => {
  try {
    const parsed: unknown = JSON.parse(json)
    return Array.isArray(parsed) ? parsed : null
  } catch {
    return null
  }
}

/** Selects the rows after the cursor, for `keysetPage`: one more than the page has, which says whether another page follows. */
export const keysetSelect = <DB, TB extends keyof DB, Row>(
  select: SelectQueryBuilder<DB, TB, Row>,
  keyset: Keyset,
  after: unknown,
  limit: number,
): SelectQueryBuilder<DB, TB, Row> => {
  const cursor = readKeyset(after, keyset)
  const keys = keyset.keys.map(({ of }) => of)
  const beyond = sql.raw(keyset.direction === 'asc' ? '>' : '<')
  const rest = cursor ? select.where(sql<boolean>`(${sql.join(keys)}) ${beyond} (${sql.join(cursor)})`) : select
  return keys.reduce((ordered, key) => ordered.orderBy(key, keyset.direction), rest).limit(limit + 1)
}

export const keysetPage = <Row, View>(
  rows: readonly Row[],
  limit: number,
  keysOf: (row: Row) => KeyValue[],
  viewOf: (row: Row) => View,
  total: number,
): ListPage<View> => {
  const shown = rows.slice(0, limit)
  const last = shown.at(-1)
  return {
    rows: shown.map(viewOf),
    next: last !== undefined && rows.length > limit ? JSON.stringify(keysOf(last)) : null,
    total,
  }
}

/** Counts the rows that a select finds. A grouped one has to be wrapped in a select of its own. */
export const countRows = async <DB, TB extends keyof DB, Row>(
  select: SelectQueryBuilder<DB, TB, Row>,
): Promise<number> => {
  const { total } = await select
    .clearSelect()
    .clearOrderBy()
    .clearLimit()
    .clearOffset()
    .select(sql`count(*)`.as('total'))
    .$castTo<{ total: number | string | bigint }>()
    .executeTakeFirstOrThrow()
  return Number(total)
}

/** Longer than any text that is searched; SQLite fails on a pattern of more than 50,000 bytes. */
export const PATTERN_TEXT_MAX = 5000

/**
 * The right side of `like`: `before`, then the text as it was typed, then anything. `before` is "% " to find the beginning of a
 * word in a search column, "%" to find the text anywhere, and "" to find it at the beginning.
 */
export const likePattern = (before: string, text: string): RawBuilder<string> =>
  sql`${`${before}${text.slice(0, PATTERN_TEXT_MAX).replace(/[\\%_]/g, '\\$&')}%`} escape '\\'`
