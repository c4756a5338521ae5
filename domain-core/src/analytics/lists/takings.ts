/**
 * What stock items brought in over some days: without the tax that was charged, less what was paid back for returns. Voided
 * sales count nothing, and a return of one neither.
 */
import { type RawBuilder, sql } from 'kysely'
import type { Db } from '../../database/tables.ts'
import { overTime } from '../../database/turns.ts'
import { chargedLines, type TaxDocumentKind } from '../../selling/tax/charged-tax.ts'
import { analyticsTimeZone } from '../analytics-day.ts'
import { type Days, timeOf } from './days.ts'

export interface Takings {
  stockItemId: string
  sales: number
  /** What that had cost, as far as anybody knows. */
  cost: number
  /** How many lines were sold. */
  lines: number
  /** What of the sales and lines has no known cost. */
  unknownSales: number
  unknownLines: number
}

/** Of everything that sold. What only came back in these days is left out. */
export const readTakings = async (db: Db, pharmacyId: string, days: Days): Promise<Takings[]> => {
  const charged = await chargedLines(db, pharmacyId, await analyticsTimeZone(db))

  const time = await timeOf(db, days)

  const linesOf = (kind: TaxDocumentKind) =>
    overTime(time, ({ from, before }) =>
      db
        .selectFrom(LINES[kind].as('line'))
        .select(['stock_item_id', ...SUMS])
        .where('pharmacy_id', '=', pharmacyId)
        .where('at', '>=', from)
        .where('at', '<', before)
        .groupBy('stock_item_id')
        .execute(),
    )
  /** Found by the sale's line, also for a return. */
  const taxesOf = (kind: TaxDocumentKind) =>
    overTime(time, ({ from, before }) =>
      db
        .selectFrom(charged(kind))
        .crossJoin(LINES[kind].as('line'))
        .select(['line.stock_item_id'])
        .select([sql<number>`sum(tax)`.as('total'), unknown(sql`tax`).as('unknown_total')])
        .where('charged.at', '>=', from)
        .where('charged.at', '<', before)
        .where('charged.tax', '>', 0)
        .whereRef('line.id', '=', 'charged.id')
        .whereRef('line.sale_line', '=', 'charged.line')
        .groupBy('line.stock_item_id')
        .execute(),
    )

  const takings = new Map<string, Takings>()
  const sold = await linesOf('sale')
  for (const { stock_item_id: stockItemId, lines, unknown_lines } of sold) {
    const item = takings.get(stockItemId) ?? { ...NOTHING_SOLD, stockItemId }
    item.lines += Number(lines)
    item.unknownLines += Number(unknown_lines)
    takings.set(stockItemId, item)
  }
  const add = (sign: 1 | -1, sums: readonly Sum[]) => {
    for (const { stock_item_id, total, unknown_total, cost = 0 } of sums) {
      const item = takings.get(stock_item_id)
      if (!item) continue
      item.sales += sign * Number(total)
      item.unknownSales += sign * Number(unknown_total)
      item.cost += sign * Number(cost)
    }
  }
  add(1, sold)
  add(-1, await taxesOf('sale'))
  add(-1, await linesOf('return'))
  add(1, await taxesOf('return'))
  return [...takings.values()]
}

const NOTHING_SOLD = { sales: 0, cost: 0, lines: 0, unknownSales: 0, unknownLines: 0 }

interface Sum {
  stock_item_id: string
  total: number
  /** What of it has no known cost. */
  unknown_total: number
  cost?: number
}

interface Line {
  pharmacy_id: string
  at: number
  /** The sale's or the return's. */
  id: string
  sale_line: number
  stock_item_id: string
  line_total: number
  cost: number | null
}

const LINES = {
  sale: sql<Line>`(
    select pharmacy_id, completed_at as at, sale_id as id, line as sale_line, stock_item_id, line_total, cost_total as cost
    from fact_sale_lines where voided_at is null)`,
  return: sql<Line>`(
    select back.pharmacy_id, returned_at as at, return_id as id, sale_line, back.stock_item_id, back.line_total, cost_back as cost
    from fact_return_lines as back left join fact_sale_lines as sold on sold.sale_id = back.sale_id and sold.line = back.sale_line
    where sold.voided_at is null)`,
}

const unknown = (amount: RawBuilder<number>) => sql<number>`sum(case when cost is null then ${amount} else 0 end)`

const SUMS = [
  sql<number>`sum(line_total)`.as('total'),
  unknown(sql`line_total`).as('unknown_total'),
  sql<number>`sum(coalesce(cost, 0))`.as('cost'),
  sql<number>`count(*)`.as('lines'),
  sql<number>`count(*) - count(cost)`.as('unknown_lines'),
] as const
