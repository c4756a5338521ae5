/**
 * A merge moves a stock item from the business's own product onto its twin in the Master Catalogue. It is followed as
 * long as the stock item stands there: another stock item may have been there first.
 */
import { textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'

export const followedMerges = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('stock_items as item', join =>
      join.onRef('item.id', '=', 'merge.stock_item_id').onRef('item.product_id', '=', 'merge.product_id'),
    )
    .where('merge.pharmacy_id', '=', pharmacyId)

/** The local products in whose place a product of the catalogue held here is shown now. */
export const mergedLocalIds = (db: Db, pharmacyId: string) =>
  followedMerges(db, pharmacyId)
    .innerJoin('catalogue_products as listed', 'listed.id', 'merge.product_id')
    .select('merge.local_product_id')

const mergesOf = prepared((db, p: { pharmacy: string; ids: string }) =>
  followedMerges(db, p.pharmacy)
    .leftJoin('catalogue_products as listed', 'listed.id', 'merge.product_id')
    .select(['merge.local_product_id', 'merge.product_id', 'merge.stock_item_id', 'listed.id as listed_id'])
    .where('merge.local_product_id', 'in', textsIn(db, p.ids)),
)

export interface FollowedMerge {
  /** The catalogue product that the local product became. */
  productId: string
  stockItemId: string
  /** Whether the catalogue held here lists it: a newer copy may still be on its way, or have dropped it. */
  listed: boolean
}

/** Of those local products, each that was merged here. */
export const mergedHere = async (
  db: Db,
  pharmacyId: string,
  localIds: readonly string[],
): Promise<Map<string, FollowedMerge>> => {
  if (localIds.length === 0) return new Map()
  const rows = await mergesOf(db, { pharmacy: pharmacyId, ids: JSON.stringify(localIds) })
  return new Map(
    rows.map(row => [
      row.local_product_id,
      { productId: row.product_id, stockItemId: row.stock_item_id, listed: row.listed_id !== null },
    ]),
  )
}
