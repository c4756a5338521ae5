/**
 * Whatever comes into stock or leaves it is a movement; what is on the shelf is the sum of them.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** A row for each part of an entry. When an entry is replaced, its movements go and the quantities follow. */
export const stockMovements = table(
  'stock_movements',
  {
    /** The entry; for a correction worked out later, "realloc:" or "latesync:" and the id of the entry corrected. */
    entry_id: text,
    part: integer,
    stock_item_id: text,
    /** Null for stock outside any batch. */
    batch_id: orNull(text),
    /** In is positive, out is negative. */
    base_units: bigint,
    position: text,
  },
  ['entry_id', 'part'],
  { indexes: [index('stock_movements_item_position', ['stock_item_id', 'position'])] },
)

/** Always the sum of the stock item's movements, also below zero. */
export const stockItemQuantities = table('stock_item_quantities', { stock_item_id: text, quantity: bigint }, [
  'stock_item_id',
])

/** Always the sum of the batch's movements, also below zero. */
export const batchQuantities = table('batch_quantities', { batch_id: text, quantity: bigint }, ['batch_id'])

/** Adds to what is on the shelf, or takes from it. A stock item gets its quantity with its first move, be it of nothing. */
export const moveStock = prepared((db, p: { stockItemId: string; baseUnits: number }) =>
  db
    .insertInto('stock_item_quantities')
    .values({ stock_item_id: p.stockItemId, quantity: p.baseUnits })
    .onConflict(conflict =>
      conflict.column('stock_item_id').doUpdateSet(({ eb, ref }) => ({
        quantity: eb('stock_item_quantities.quantity', '+', ref('excluded.quantity')),
      })),
    ),
)
