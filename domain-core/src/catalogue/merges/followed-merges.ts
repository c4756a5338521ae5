/**
 * Decides which stock item a merge moves onto a product of the Master Catalogue.
 *
 * A merge moves a stock item from the business's own product onto its twin in the catalogue. PCs that were apart may merge
 * several onto one catalogue product, or stock that product itself. If it was stocked itself, no merge onto it is followed,
 * whatever the positions. Otherwise the earliest merge is. Every other stock item stays on the product that it was stocked for.
 * That product is never given to another stock item, since its own may come back at any time.
 */
import { textsIn } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { settleLevels } from '../pack-levels/chosen-levels.ts'
import { movedFrom } from '../products.ts'

const mergesOnto = prepared((db, p: { pharmacy: string; product: string }) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('stock_items as item', join =>
      // Leaves out merges of another product than the stock item was stocked for, which only a broken PC makes.
      join.onRef('item.id', '=', 'merge.stock_item_id').onRef('item.stocked_for', '=', 'merge.local_product_id'),
    )
    .select(['item.id', 'item.product_id as standsOn', 'item.stocked_for as stockedFor'])
    .where('merge.pharmacy_id', '=', p.pharmacy)
    .where('merge.product_id', '=', p.product)
    .orderBy('merge.position')
    .orderBy('item.id'),
)

const itemStockedFor = prepared((db, p: { pharmacy: string; product: string }) =>
  db
    .selectFrom('stock_items')
    .select('id')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', '=', p.product)
    .where('stocked_for', '=', p.product)
    .unionAll(movedFrom(db, p).select('id')),
)

const moveItem = prepared((db, p: { item: string; to: string }) =>
  db.updateTable('stock_items').set({ product_id: p.to }).where('id', '=', p.item),
)

/** Puts a stock item back on the product that it was stocked for. */
export const moveBack = prepared((db, p: { item: string }) =>
  db
    .updateTable('stock_items')
    .set(({ ref }) => ({ product_id: ref('stocked_for') }))
    .where('id', '=', p.item),
)

export const settleMergesOnto = async (
  trx: Transaction,
  pharmacy: string,
  product: string,
  { stocking = false } = {},
): Promise<void> => {
  const merges = await mergesOnto(trx, { pharmacy, product })
  const [first] = merges
  if (!first) return
  const follower = stocking || (await itemStockedFor.first(trx, { pharmacy, product })) ? undefined : first
  // All others leave the product before one is put there: a pharmacy stocks a product once at every moment.
  for (const merge of merges) if (merge !== follower) await moveBack(trx, { item: merge.id })
  if (follower) await moveItem(trx, { item: follower.id, to: product })
  for (const merge of merges) {
    if (merge.standsOn === (merge === follower ? product : merge.stockedFor)) continue
    await settleLevels(trx, { pharmacyId: pharmacy, stockItemId: merge.id })
  }
}

export const followedMerges = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('stock_items as item', join =>
      join
        .onRef('item.id', '=', 'merge.stock_item_id')
        .onRef('item.product_id', '=', 'merge.product_id')
        .onRef('item.stocked_for', '=', 'merge.local_product_id'),
    )
    .where('merge.pharmacy_id', '=', pharmacyId)

/** The ids of the local products that were merged onto a product which this PC's catalogue lists. */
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
  /** Whether this PC's catalogue lists it: a newer copy may still be on its way, or have dropped it. */
  listed: boolean
}

/** The merge of each of these products, where this pharmacy has merged it. */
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

const mergesWith = prepared((db, p: { pharmacy: string; product: string }) =>
  followedMerges(db, p.pharmacy)
    .select(['merge.local_product_id', 'merge.product_id'])
    .where(({ eb, or }) => or([eb('merge.local_product_id', '=', p.product), eb('merge.product_id', '=', p.product)])),
)

/** All ids of the product in this pharmacy, its own first. A merge gives a product more than one. */
export const idsOfProduct = async (db: Db, pharmacy: string, product: string): Promise<string[]> => {
  const merges = await mergesWith(db, { pharmacy, product })
  return [...new Set([product, ...merges.flatMap(merge => [merge.product_id, merge.local_product_id])])]
}
