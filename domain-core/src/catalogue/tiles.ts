/**
 * Tiles are the products that a pharmacy's sale screen offers at a touch: its best sellers, and those it pinned.
 */

import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import type { Scope } from '../vocabulary/scope.ts'

/** How many sales of a day held the stock item, however many of their lines did. */
export const tileSaleDays = table(
  'tile_sale_days',
  {
    pharmacy_id: text,
    /** Whole days since 1970-01-01 in UTC. */
    day: integer,
    stock_item_id: text,
    sales: integer,
  },
  ['pharmacy_id', 'day', 'stock_item_id'],
)

/** What was sold and voided again, so that it does not make a best seller. */
export const tileVoids = table(
  'tile_voids',
  { sale_id: text, stock_item_id: text, pharmacy_id: text, sold_at: bigint, voided_at: bigint },
  ['sale_id', 'stock_item_id'],
  { indexes: [index('tile_voids_sold', ['pharmacy_id', 'sold_at'])] },
)

export const tilePlacements = table(
  'tile_placements',
  {
    pharmacy_id: text,
    product_id: text,
    /** "auto", "pinned" or "hidden". */
    placement: text,
    set_at: text,
  },
  ['pharmacy_id', 'product_id'],
)

/** Whether the tile shows when it sells well, always, or never. */
export const TILE_PLACEMENTS = ['auto', 'pinned', 'hidden'] as const
export type TilePlacement = (typeof TILE_PLACEMENTS)[number]

export const readPlacement = (stored: unknown): TilePlacement => (isOneOf(TILE_PLACEMENTS, stored) ? stored : 'auto')

const storedPlacement = prepared((db, p: { pharmacy: string; product: string }) =>
  db
    .selectFrom('tile_placements')
    .select('placement')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', '=', p.product),
)

export const placementOf = async (db: Db, { pharmacyId }: Scope, productId: string): Promise<TilePlacement> =>
  readPlacement((await storedPlacement.first(db, { pharmacy: pharmacyId, product: productId }))?.placement)
