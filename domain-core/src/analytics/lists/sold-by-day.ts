/**
 * What each stock item sold on each day, voided sales left out. Most days are over: what was sold on them is remembered until
 * something of it changes, so that the next page of a list, or another list, reads today's sales alone.
 */
import { sql } from 'kysely'
import { keptDays } from '../../database/noted-changes.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { analyticsTimeZone } from '../analytics-day.ts'
import { type Days, eachDay } from './days.ts'

export interface SoldOnDay {
  /** The stock item's number, as `itemNumber` gives it. */
  item: number
  units: number
  lines: number
  sales: number
  /** The cost of what was sold, as far as it is known. */
  cost: number
  /** How many lines have no known cost, and what they were sold for. */
  unknownLines: number
  unknownSales: number
}

/**
 * The numbers of the stock items, while the program runs. Summing a hundred thousand rows by number takes a tenth of the time
 * that it takes by id.
 */
const numbers = new Map<string, number>()
const ids: string[] = []

export const itemNumber = (stockItemId: string): number => {
  const known = numbers.get(stockItemId)
  if (known !== undefined) return known
  numbers.set(stockItemId, ids.length)
  return ids.push(stockItemId) - 1
}

export const itemOfNumber = (item: number): string => ids[item]!

export const numbered = <Sums extends { stock_item_id: string }>(rows: readonly Sums[]) =>
  rows.map(({ stock_item_id, ...sums }) => ({ ...sums, item: itemNumber(stock_item_id) }))

export const readSoldByDay = async (
  db: Db,
  pharmacyId: string,
  days: Days,
): Promise<{ day: string; sold: readonly SoldOnDay[] }[]> => {
  const each = eachDay(days, await analyticsTimeZone(db))
  const sold = await soldOn(db, pharmacyId, each)
  return each.map(({ day }, at) => ({ day, sold: sold[at]! }))
}

const soldOn = keptDays(
  async (db, pharmacyId, { from, before }): Promise<SoldOnDay[]> =>
    numbered(await soldBetween(db, { pharmacyId, from, before })),
)

const soldBetween = prepared((db, p: { pharmacyId: string; from: number; before: number }) =>
  db
    .selectFrom('fact_sale_lines')
    .select([
      'stock_item_id',
      sql<number>`sum(base_units)`.as('units'),
      sql<number>`count(*)`.as('lines'),
      sql<number>`sum(line_total)`.as('sales'),
      sql<number>`coalesce(sum(cost_total), 0)`.as('cost'),
      sql<number>`count(*) - count(cost_total)`.as('unknownLines'),
      sql<number>`sum(case when cost_total is null then line_total else 0 end)`.as('unknownSales'),
    ])
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('completed_at', '>=', p.from)
    .where('completed_at', '<', p.before)
    .where('voided_at', 'is', null)
    .groupBy('stock_item_id'),
)
