import { type RawBuilder, sql } from 'kysely'
import { joinInOrder } from '../database/dialect.ts'
import type { Days } from './period.ts'
import type { MetricRead } from './reading.ts'

/**
 * The `from` and `where` of a query for the movements (`moved`) of each stock item (`item`) for one reason other than a sale.
 * They are read item by item from the index without sales, which SQLite uses only if the query says that there are none.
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
