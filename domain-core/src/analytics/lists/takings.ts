/**
 * What stock items brought in over some days: without the tax that was charged, less what was paid back for returns. Voided
 * sales don't count, and neither do their returns.
 */
import { sql } from 'kysely'
import { keptDays } from '../../database/noted-changes.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { TimeSpan } from '../../database/turns.ts'
import { chargedLines } from '../../selling/tax/charged-tax.ts'
import { readRegistrations } from '../../selling/tax/tax-registrations.ts'
import { analyticsTimeZone } from '../analytics-day.ts'
import { type Days, eachDay, timeOf } from './days.ts'
import { itemOfNumber, numbered, readSoldByDay } from './sold-by-day.ts'

export interface Takings {
  stockItemId: string
  sales: number
  /** The cost of what was sold, as far as it is known. */
  cost: number
  /** How many lines were sold. */
  lines: number
  /** What was sold without a known cost, in money and in lines. */
  unknownSales: number
  unknownLines: number
}

/** For every stock item that was sold in these days. One that only came back is left out. */
export const readTakings = async (db: Db, pharmacyId: string, days: Days): Promise<Takings[]> => {
  const takings: (Takings | undefined)[] = []
  const add = (sign: 1 | -1, sums: readonly Sum[]) => {
    for (const { item, sales, unknownSales, cost = 0 } of sums) {
      const to = takings[item]
      if (!to) continue
      to.sales += sign * sales
      to.unknownSales += sign * unknownSales
      to.cost += sign * cost
    }
  }

  for (const { sold } of await readSoldByDay(db, pharmacyId, days)) {
    for (const { item, lines, unknownLines } of sold) {
      const to = takings[item] ?? { ...NOTHING_SOLD, stockItemId: itemOfNumber(item) }
      takings[item] = to
      to.lines += lines
      to.unknownLines += unknownLines
    }
    add(1, sold)
  }
  const registrations = JSON.stringify(await readRegistrations(db, pharmacyId))
  const zone = await analyticsTimeZone(db)
  for (const taxes of await taxesSold(db, pharmacyId, eachDay(days, zone), registrations)) add(-1, taxes)
  const time = timeOf(days, zone)
  add(-1, numbered(await returned(db, { pharmacyId, ...time })))
  add(1, await taxesReturned(db, pharmacyId, time))
  return takings.filter(item => item !== undefined)
}

const NOTHING_SOLD = { sales: 0, cost: 0, lines: 0, unknownSales: 0, unknownLines: 0 }

interface Sum {
  /** The stock item's number. */
  item: number
  sales: number
  unknownSales: number
  cost?: number
}

const taxesSold = keptDays(async (db, pharmacyId, { from, before }) => {
  const taxes = await db
    .selectFrom((await chargedLines(db, pharmacyId, await analyticsTimeZone(db)))('sale'))
    .crossJoin('fact_sale_lines as line')
    .select('stock_item_id')
    .select(sql<number>`sum(charged.tax)`.as('sales'))
    .select(sql<number>`sum(case when cost_total is null then charged.tax else 0 end)`.as('unknownSales'))
    .where('charged.at', '>=', from)
    .where('charged.at', '<', before)
    .where('charged.tax', '>', 0)
    .whereRef('line.sale_id', '=', 'charged.id')
    .whereRef('line.line', '=', 'charged.line')
    .groupBy('stock_item_id')
    .execute()
  return numbered(taxes)
})

const returned = prepared((db, p: TimeSpan & { pharmacyId: string }) =>
  db
    .selectFrom('fact_return_lines as back')
    .leftJoin('fact_sale_lines as sold', join =>
      join.onRef('sold.sale_id', '=', 'back.sale_id').onRef('sold.line', '=', 'back.sale_line'),
    )
    .select('back.stock_item_id')
    .select(sql<number>`sum(back.line_total)`.as('sales'))
    .select(sql<number>`sum(case when cost_back is null then back.line_total else 0 end)`.as('unknownSales'))
    .select(sql<number>`coalesce(sum(cost_back), 0)`.as('cost'))
    .where('back.pharmacy_id', '=', p.pharmacyId)
    .where('returned_at', '>=', p.from)
    .where('returned_at', '<', p.before)
    .where('sold.voided_at', 'is', null)
    .groupBy('back.stock_item_id'),
)

/** The tax of a return is found by the line of the sale that came back. */
const taxesReturned = async (db: Db, pharmacyId: string, { from, before }: TimeSpan): Promise<Sum[]> => {
  const taxes = await db
    .selectFrom((await chargedLines(db, pharmacyId, await analyticsTimeZone(db)))('return'))
    .crossJoin('fact_return_lines as back')
    .select('stock_item_id')
    .select(sql<number>`sum(charged.tax)`.as('sales'))
    .select(sql<number>`sum(case when cost_back is null then charged.tax else 0 end)`.as('unknownSales'))
    .where('charged.at', '>=', from)
    .where('charged.at', '<', before)
    .whereRef('back.return_id', '=', 'charged.id')
    .whereRef('back.sale_line', '=', 'charged.line')
    .groupBy('stock_item_id')
    .execute()
  return numbered(taxes)
}
