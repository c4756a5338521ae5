/**
 * A stock item's reorder level: the quantity below which it is suggested for ordering again.
 * It is a setting: of changes made on PCs that were apart, the one later by position stands.
 */
import { bigint, orNull, table, text } from '../database/table.ts'

export const reorderLevels = table(
  'reorder_levels',
  { pharmacy_id: text, stock_item_id: text, level: orNull(bigint), set_at: text },
  ['pharmacy_id', 'stock_item_id'],
)
