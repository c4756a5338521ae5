/**
 * Tiles are the products that a pharmacy's sale screen offers at a touch: its best sellers, and those it pinned.
 */

import { prepared } from '../database/prepared.ts'
import { table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import type { Scope } from '../vocabulary/scope.ts'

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
