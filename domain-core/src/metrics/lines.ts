/**
 * Sums over the lines that were sold, returned or voided in a period, in all and broken down. They are worked out by the
 * database for each stock item, staff member or quarter of an hour, and added up from there to products, groups, hours and days
 * of the pharmacy's own clock.
 */
import { type RawBuilder, sql } from 'kysely'
import { groupIdsHolding, memberIds } from '../catalogue/group-members.ts'
import { readGroups } from '../catalogue/product-groups.ts'
import { textsOf } from '../database/dialect.ts'
import { byCodeUnits } from '../log/position.ts'
import { calendarDateIn, dayOfWeek, timeOfDayAt } from '../vocabulary/calendar.ts'
import { daysIn, type Span, wholeSpan } from './period.ts'
import {
  type Dimension,
  isGoods,
  type LeftOutNote,
  leavesOutDispensed,
  leftOutNote,
  type MetricRead,
  type MetricRow,
  narrowedByFilters,
  sum,
} from './reading.ts'

/** A sale that was voided, whenever that was, was none. */
const KINDS = {
  sold: { table: 'fact_sale_lines', at: 'completed_at', kept: 'line.voided_at is null' },
  returned: { table: 'fact_return_lines', at: 'returned_at', kept: '1 = 1' },
  voided: { table: 'fact_sale_lines', at: 'voided_at', kept: 'line.voided_at is not null' },
} as const
export type LineKind = keyof typeof KINDS

export interface LineScope extends Span {
  withoutDispensed: boolean
  /** Further joins and conditions on `line`. */
  joined?: RawBuilder<unknown>
  where?: RawBuilder<unknown>
}

/** Of a line sold or returned. */
export const isDispensed = sql`exists (select 1 from dispensings where sale_id = line.sale_id)`

/** Of the program's own words only: what is asked for is bound. */
export const linesFrom = async (
  read: MetricRead,
  kind: LineKind,
  { starts, ends, withoutDispensed, joined = sql``, where = sql`1 = 1` }: LineScope,
): Promise<RawBuilder<unknown>> => {
  const { table, at, kept } = KINDS[kind]
  const time = sql.ref(`line.${at}`)
  const conditions = [sql`${time} >= ${starts} and ${time} < ${ends}`, sql.raw(kept), where]
  const items = await itemsAsked(read)
  if (items) conditions.push(sql`line.stock_item_id in ${items}`)
  if (withoutDispensed) conditions.push(sql`not ${isDispensed}`)
  return sql`from ${sql.table(table)} as line ${joined}
    where line.pharmacy_id = ${read.pharmacyId} and ${sql.join(conditions, sql` and `)}`
}

/** The stock items that the filters leave; null where all are asked for. */
const itemsAsked = async (read: MetricRead): Promise<RawBuilder<unknown> | null> => {
  const { db, pharmacyId, filters } = read
  const { stockItem, product, productGroup } = filters
  if (stockItem === undefined && product === undefined && productGroup === undefined) return null
  let items = db.selectFrom('stock_items').select('id').where('pharmacy_id', '=', pharmacyId)
  if (stockItem !== undefined) items = items.where('id', '=', stockItem)
  if (product !== undefined) items = items.where('product_id', '=', product)
  if (productGroup !== undefined) {
    const group = (await readGroups(db, read, read.countryPack)).find(({ groupId }) => groupId === productGroup)
    items = group ? items.where('product_id', 'in', memberIds(db, read, group)) : items.where(sql<boolean>`1 = 0`)
  }
  return textsOf(
    db,
    (await items.execute()).map(({ id }) => id),
  )
}

export type Sums<C extends string> = { readonly [Column in C]: number }

export interface Summed<C extends string> {
  total: Sums<C>
  /** By the keys of the breakdown asked for; empty without one. */
  rows: ReadonlyMap<string, Sums<C>>
}

/**
 * Each column as what the database adds up of `line`. What was dispensed is left out of the rows, and of the total, wherever
 * that would tell an asker without names who buys what.
 */
export const sumLines = async <C extends string>(
  read: MetricRead,
  kind: LineKind,
  columns: { readonly [Column in C]: RawBuilder<unknown> },
  more: Pick<LineScope, 'joined' | 'where'> = {},
): Promise<Summed<C>> => {
  const names = Object.keys(columns) as C[]
  const add = (a: Sums<C> | undefined, b: Sums<C>): Sums<C> =>
    Object.fromEntries(names.map(name => [name, (a?.[name] ?? 0) + Number(b[name] ?? 0)])) as Sums<C>
  const none = Object.fromEntries(names.map(name => [name, 0])) as Sums<C>

  const grouped = async (by: string, withoutDispensed: boolean) => {
    const from = await linesFrom(read, kind, { ...wholeSpan(read.days, read.timeZone), withoutDispensed, ...more })
    const sums = names.map(name => sql`${columns[name]} as ${sql.ref(name)}`)
    const { rows } = await sql<Sums<C> & { key: string | number | null }>`
      select ${sql.raw(by)} as "key", ${sql.join(sums)} ${from} group by 1`.execute(read.db)
    return rows
  }

  const groups = await grouped(keyOf(kind, read.by), leavesOutDispensed(read))
  const keysOf = await rowKeysOf(
    read,
    groups.map(({ key }) => key),
  )
  const rows = new Map<string, Sums<C>>()
  for (const group of groups) for (const key of keysOf(group.key)) rows.set(key, add(rows.get(key), group))
  const all = leavesOutDispensed(read) === narrowedByFilters(read) ? groups : await grouped("'all'", false)
  return { total: all.reduce(add, none), rows }
}

export const QUARTER_HOUR = 900_000

const TIMES: readonly (Dimension | null)[] = ['day', 'hour', 'weekday']

/** By what the database groups the lines. */
const keyOf = (kind: LineKind, by: Dimension | null): string => {
  if (isGoods(by)) return 'line.stock_item_id'
  if (TIMES.includes(by)) return `line.${KINDS[kind].at} / ${QUARTER_HOUR}`
  return by === 'staffMember' ? 'line.staff_member_id' : "'all'"
}

type GroupKey = string | number | null

/** The rows that a group of lines counts in: a product may be in several product groups, or in none. */
const rowKeysOf = async (
  read: MetricRead,
  found: readonly GroupKey[],
): Promise<(key: GroupKey) => readonly string[]> => {
  const { by, timeZone } = read
  if (TIMES.includes(by)) {
    const keyAt = timeKeyIn(by, timeZone)
    return quarter => [keyAt(Number(quarter) * QUARTER_HOUR)]
  }
  if (by === 'product' || by === 'productGroup') {
    const keys = await goodsKeysOf(read, found.map(String))
    return item => keys(String(item))
  }
  return key => (by === null || key === null ? [] : [String(key)])
}

/** In which rows by stock item, product or product group a stock item counts. */
export const goodsKeysOf = async (
  read: MetricRead,
  stockItemIds: readonly string[],
): Promise<(stockItemId: string) => readonly string[]> => {
  const { db, by } = read
  if (by === 'stockItem') return id => [id]
  const items = await db
    .selectFrom('stock_items')
    .select(['id', 'product_id'])
    .where('pharmacy_id', '=', read.pharmacyId)
    .where('id', 'in', textsOf(db, stockItemIds))
    .execute()
  const products = new Map(items.map(item => [item.id, item.product_id]))
  if (by === 'product') return id => [products.get(id) ?? []].flat()
  const groups = await groupIdsHolding(db, read, await readGroups(db, read, read.countryPack), [...products.values()])
  return id => [...(groups.get(products.get(id) ?? '') ?? [])]
}

/** What an instant's row by day, weekday or hour is called. */
export const timeKeyIn = (by: Dimension | null, timeZone: string): ((instant: number) => string) => {
  const dayOf = calendarDateIn(timeZone)
  if (by === 'hour') return instant => timeOfDayAt(instant, timeZone).slice(0, 2)
  return by === 'weekday' ? instant => weekdayOf(dayOf(instant)) : dayOf
}

/** "1" for Monday to "7" for Sunday. */
const weekdayOf = (day: string): string => String(dayOfWeek(day) || 7)

const HOURS = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))
const WEEKDAYS = ['1', '2', '3', '4', '5', '6', '7']

/** Every day, hour and weekday has a row, in order, quiet ones too; of all else there is one for whatever was found. */
export const rowsOf = <Figure>(
  { by, days }: Pick<MetricRead, 'by' | 'days'>,
  found: Iterable<string>,
  figureOf: (key: string) => Figure,
): MetricRow<Figure>[] | null => {
  if (by === null) return null
  const whole = { day: () => daysIn(days), hour: () => HOURS, weekday: () => WEEKDAYS }
  const keys = by in whole ? whole[by as keyof typeof whole]() : [...new Set(found)].sort(byCodeUnits)
  return keys.map(key => ({ key, figure: figureOf(key) }))
}

/** How many lines of dispensed sales the rows lack, and what they come to; nothing where they lack none. */
export const dispensedLeftOut = async (
  read: MetricRead,
  kind: LineKind,
  column: string,
  more: Pick<LineScope, 'joined' | 'where'> = {},
): Promise<LeftOutNote[]> => {
  if (!leavesOutDispensed(read)) return []
  const from = await linesFrom(read, kind, {
    ...wholeSpan(read.days, read.timeZone),
    withoutDispensed: false,
    ...more,
  })
  const { rows } = await sql<{ dispensed: number; lines: number; amount: number }>`
    select case when ${isDispensed} then 1 else 0 end as dispensed, count(*) as "lines", sum(${sql.ref(column)}) as amount
      ${from} group by 1`.execute(read.db)
  const dispensed = rows.find(row => row.dispensed === 1)
  const whole = sum(rows.map(row => row.amount))
  return leftOutNote('dispensed', { count: dispensed?.lines ?? 0, amount: dispensed?.amount ?? 0, whole })
}
