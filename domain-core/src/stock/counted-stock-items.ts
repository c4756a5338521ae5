/**
 * Only of a stock item that was counted once can it be said how much is missing.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'

/** The earliest opening count or standing approval by position. */
export const countedStockItems = table(
  'counted_stock_items',
  { stock_item_id: text, position: text, at: bigint },
  ['stock_item_id'],
  { indexes: [index('counted_stock_items_at', ['at'])] },
)

const countedOf = prepared((db, p: { stockItemId: string }) =>
  db.selectFrom('counted_stock_items').select('at').where('stock_item_id', '=', p.stockItemId),
)

export const isCounted = async (db: Db, stockItemId: string): Promise<boolean> =>
  (await countedOf.first(db, { stockItemId })) !== undefined
