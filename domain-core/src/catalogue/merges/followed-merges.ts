/**
 * Which stock item follows a product of the Master Catalogue.
 *
 * A merge moves a stock item from the business's own product onto its twin in the catalogue. PCs that were apart may
 * merge several onto one catalogue product, or stock that product itself. A stock item that was stocked for it stands
 * there, whatever the positions; otherwise that of the earliest merge does. Every other stays on the product that it was
 * stocked for. A merge is followed as long as its stock item stands on the catalogue's product.
 */
import { textsIn } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { settleItem } from '../prices/price-settlement.ts'

const mergesOnto = prepared((db, p: { pharmacy: string; product: string }) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('stock_items as item', 'item.id', 'merge.stock_item_id')
    .select(['item.id', 'item.product_id as standsOn', 'merge.local_product_id as stockedFor'])
    .where('merge.pharmacy_id', '=', p.pharmacy)
    .where('merge.product_id', '=', p.product)
    // A merge of something else than the stock item was stocked for, which only a broken PC makes, would lose it.
    .where(({ eb, or, ref }) =>
      or([
        eb('item.product_id', '=', ref('merge.local_product_id')),
        eb('item.product_id', '=', ref('merge.product_id')),
      ]),
    )
    .orderBy('merge.position')
    .orderBy('item.id'),
)

const stockItemOn = prepared((db, p: { pharmacy: string; product: string }) =>
  db.selectFrom('stock_items').select('id').where('pharmacy_id', '=', p.pharmacy).where('product_id', '=', p.product),
)

/** Unless it stands elsewhere. */
export const moveItem = prepared((db, p: { item: string; from: string; to: string }) =>
  db.updateTable('stock_items').set({ product_id: p.to }).where('id', '=', p.item).where('product_id', '=', p.from),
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
  // All leave the product before one is put there: a pharmacy stocks a product once at every moment.
  for (const { id, stockedFor } of merges) await moveItem(trx, { item: id, from: product, to: stockedFor })
  const isFollowed = !stocking && !(await stockItemOn.first(trx, { pharmacy, product }))
  if (isFollowed) await moveItem(trx, { item: first.id, from: first.stockedFor, to: product })
  for (const merge of merges) {
    const standsOn = isFollowed && merge === first ? product : merge.stockedFor
    if (standsOn !== merge.standsOn) await settleItem(trx, merge.id)
  }
}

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
