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
import { daysIn, wholeSpan } from './period.ts'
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

/** The lines of a voided sale never count as sold, whenever it was voided. */
const KINDS = {
  sold: { table: 'fact_sale_lines', at: 'completed_at', kept: 'line.voided_at is null' },
  returned: { table: 'fact_return_lines', at: 'returned_at', kept: '1 = 1' },
  voided: { table: 'fact_sale_lines', at: 'voided_at', kept: 'line.voided_at is not null' },
} as const
export type LineKind = keyof typeof KINDS

/** Further joins and conditions on `line`. */
interface Further {
  joined?: RawBuilder<unknown>
  where?: RawBuilder<unknown>
}

/** 1 for a line whose sale has a dispensing record. */
export const dispensedFlag = sql`case when exists (
  select 1 from dispensings where sale_id = line.sale_id) then 1 else 0 end`

/** The `from` and `where` of a query for the period's lines, narrowed by the filters. */
export const linesFrom = async (
  read: MetricRead,
  kind: LineKind,
  { joined = sql``, where = sql`1 = 1` }: Further = {},
): Promise<RawBuilder<unknown>> => {
  const { starts, ends } = wholeSpan(read.days, read.timeZone)
  const { table, at, kept } = KINDS[kind]
  const time = sql.ref(`line.${at}`)
  const conditions = [sql`${time} >= ${starts} and ${time} < ${ends}`, sql.raw(kept), where]
  const items = await itemsAsked(read)
  if (items) conditions.push(sql`line.stock_item_id in ${items}`)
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
  /** Sums by the keys of the breakdown; empty without one. */
  rows: ReadonlyMap<string, Sums<C>>
  /** How much of the amount the rows lack, since it was dispensed medicine. */
  leftOut: LeftOutNote[]
}

/**
 * Sums up the lines of a period: `await sumLines(read, 'sold', amountOf('line_total'))`. Each column is an SQL sum over `line`.
 *
 * Dispensed medicine is left out of the rows, and of the total, wherever it would tell who buys what to somebody who may see no
 * names.
 */
export const sumLines = async <C extends string>(
  read: MetricRead,
  kind: LineKind,
  columns: { readonly [Column in C | 'amount']: RawBuilder<unknown> },
  further?: Further,
): Promise<Summed<C | 'amount'>> => {
  type Group = Sums<C | 'amount'> & { key: GroupKey; dispensed: number; count: number }
  const names = Object.keys(columns) as (C | 'amount')[]
  const hides = leavesOutDispensed(read)
  const sums = names.map(name => sql`${columns[name]} as ${sql.ref(name)}`)
  const { rows: groups } = await sql<Group>`
    select ${sql.raw(keyOf(kind, read.by))} as "key", ${hides ? dispensedFlag : sql.lit(0)} as dispensed, count(*) as "count",
      ${sql.join(sums)} ${await linesFrom(read, kind, further)} group by 1, 2`.execute(read.db)
  const shown = groups.filter(({ dispensed }) => dispensed === 0)
  const keysOf = await rowKeysOf(
    read,
    shown.map(({ key }) => key),
  )

  const add = (a: Sums<C | 'amount'> | undefined, b: Sums<C | 'amount'>): Sums<C | 'amount'> =>
    Object.fromEntries(names.map(name => [name, (a?.[name] ?? 0) + b[name]])) as Sums<C | 'amount'>
  const rows = new Map<string, Sums<C | 'amount'>>()
  for (const group of shown) for (const key of keysOf(group.key)) rows.set(key, add(rows.get(key), group))
  const none = Object.fromEntries(names.map(name => [name, 0])) as Sums<C | 'amount'>
  return {
    total: (narrowedByFilters(read) ? shown : groups).reduce<Sums<C | 'amount'>>(add, none),
    rows,
    leftOut: dispensedNote(groups),
  }
}

/** The note on dispensed medicine that was left out. `groups` are sums of lines that tell whether they were dispensed. */
export const dispensedNote = (
  groups: readonly { dispensed: number; count: number; amount: number }[],
): LeftOutNote[] => {
  const hidden = groups.filter(({ dispensed }) => dispensed === 1)
  const [amount, whole] = [hidden, groups].map(those => sum(those.map(one => one.amount))) as [number, number]
  return leftOutNote('dispensed', { count: sum(hidden.map(({ count }) => count)), amount, whole })
}

export const QUARTER_HOUR = 900_000

const TIMES: readonly (Dimension | null)[] = ['day', 'hour', 'weekday']

/** What the database groups the lines by. */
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

/** The keys of the rows that a stock item counts in, by stock item, product or product group. */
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

/** The key of an instant's row, in a breakdown by day, weekday or hour. */
export const timeKeyIn = (by: Dimension | null, timeZone: string): ((instant: number) => string) => {
  const dayOf = calendarDateIn(timeZone)
  if (by === 'hour') return instant => timeOfDayAt(instant, timeZone).slice(0, 2)
  return by === 'weekday' ? instant => weekdayOf(dayOf(instant)) : dayOf
}

/** "1" for Monday to "7" for Sunday. */
const weekdayOf = (day: string): string => String(dayOfWeek(day) || 7)

const HOURS = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))
const WEEKDAYS = ['1', '2', '3', '4', '5', '6', '7']

/**
 * The rows of a breakdown. By day, hour or weekday each one has a row, in order, quiet ones too. Else there is a row for each
 * key that was found.
 */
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
