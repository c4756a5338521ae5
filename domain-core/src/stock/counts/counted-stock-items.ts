/** The stock items that were counted at least once. Only of these can it be said how much is missing. */
import { prepared } from '../../database/prepared.ts'
import { earliestStands } from '../../database/standing.ts'
import { bigint, index, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'

/** With the first opening count or standing approval by position. */
export const countedStockItems = table(
  'counted_stock_items',
  { stock_item_id: text, position: text, at: bigint },
  ['stock_item_id'],
  { indexes: [index('counted_stock_items_at', ['at'])] },
)

/** Marks a stock item as counted. The first count by position stands, in whatever order the counts come to this PC. */
export const markCounted = earliestStands(countedStockItems, 'position')

const countedSince = prepared((db, p: { stockItemId: string }) =>
  db.selectFrom('counted_stock_items').select('position').where('stock_item_id', '=', p.stockItemId),
)

/** The position of its first count; null when it was never counted. */
export const firstCountOf = async (db: Db, stockItemId: string): Promise<string | null> =>
  (await countedSince.first(db, { stockItemId }))?.position ?? null

export const isCounted = async (db: Db, stockItemId: string): Promise<boolean> =>
  (await firstCountOf(db, stockItemId)) !== null
