import { type RawBuilder, sql } from 'kysely'
import { joinInOrder } from '../database/dialect.ts'
import type { Days } from './period.ts'
import type { MetricRead } from './reading.ts'

/**
 * What moved each stock item (`item`) for a reason other than a sale, as `moved`. Item by item, as the index holds it of all
 * but sales: SQLite takes it only where that is said.
 */
export const movedFor = (
  { db, pharmacyId, filters }: MetricRead,
  reason: 'delivery' | 'stockCount' | 'lateSync' | 'adjustment',
  { from, to }: Days,
  joined: RawBuilder<unknown> = sql``,
): RawBuilder<unknown> => {
  const conditions = [sql`item.pharmacy_id = ${pharmacyId}`, sql`moved.reason = ${reason} and moved.reason <> 'sale'`]
  conditions.push(sql`moved.day >= ${from} and moved.day <= ${to}`)
  if (filters.stockItem !== undefined) conditions.push(sql`item.id = ${filters.stockItem}`)
  if (filters.product !== undefined) conditions.push(sql`item.product_id = ${filters.product}`)
  return sql`from stock_items as item
    ${joinInOrder(db)} fact_stock_movements as moved on moved.stock_item_id = item.id ${joined}
    where ${sql.join(conditions, sql` and `)}`
}
