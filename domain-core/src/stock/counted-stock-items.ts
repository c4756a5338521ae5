/**
 * Only of a stock item that was counted once can it be said how much is missing.
 */
import { bigint, index, table, text } from '../database/table.ts'

/** The earliest opening count or standing approval by position. */
export const countedStockItems = table(
  'counted_stock_items',
  { stock_item_id: text, position: text, at: bigint },
  ['stock_item_id'],
  { indexes: [index('counted_stock_items_at', ['at'])] },
)
