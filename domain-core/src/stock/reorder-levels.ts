/**
 * A stock item's reorder level: the quantity below which it is suggested for ordering again.
 * It is a setting: of changes made on PCs that were apart, the one later by position stands.
 */

import { prepared } from '../database/prepared.ts'
import { bigint, orNull, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { isWholeNumber } from '../vocabulary/checks.ts'
import { REORDER_LEVEL_MAX, REORDER_LEVEL_MIN } from '../vocabulary/lists.ts'
import type { Scope } from '../vocabulary/scope.ts'

export const reorderLevels = table(
  'reorder_levels',
  { pharmacy_id: text, stock_item_id: text, level: orNull(bigint), set_at: text },
  ['pharmacy_id', 'stock_item_id'],
)

const storedLevel = prepared((db, p: { pharmacy: string; item: string }) =>
  db
    .selectFrom('reorder_levels')
    .select('level')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('stock_item_id', '=', p.item),
)

export const isReorderLevel = (level: unknown): level is number =>
  isWholeNumber(level, REORDER_LEVEL_MIN) && level <= REORDER_LEVEL_MAX

/** Null when none is set, or one that no program here would set. */
export const reorderLevelOf = async (db: Db, { pharmacyId }: Scope, stockItemId: string): Promise<number | null> => {
  const stored = await storedLevel.first(db, { pharmacy: pharmacyId, item: stockItemId })
  return isReorderLevel(stored?.level) ? stored.level : null
}
