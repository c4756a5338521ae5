import { type SelectQueryBuilder, sql } from 'kysely'
import { type ProductRecord, readProducts } from '../../catalogue/products.ts'
import type { Db } from '../../database/tables.ts'
import { matchingIds } from '../../database/words.ts'
import type { Scope } from '../../vocabulary/scope.ts'

/** A stock item as lists name it. */
export interface NamedItem
  extends Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'form' | 'baseUnit' | 'packLevels'> {
  stockItemId: string
}

/**
 * Selects the pharmacy's stock items, as `item`, that a search finds: for each of the words, the product has one that begins
 * with it.
 */
export const itemsFound = (db: Db, { pharmacyId, businessId }: Scope, words: string[]) => {
  const items = db
    .selectFrom('stock_items as item')
    .leftJoin('catalogue_products as listed', 'listed.id', 'item.product_id')
    .leftJoin('products as local', join =>
      join
        .onRef('local.id', '=', 'item.stocked_for')
        .on('local.business_id', '=', businessId)
        .on('listed.id', 'is', null),
    )
    .where('item.pharmacy_id', '=', pharmacyId)
  if (words.length === 0) return items
  return items.where(({ or, eb }) =>
    or([
      eb('listed.id', 'in', matchingIds(db, 'catalogue_words', words)),
      eb('local.id', 'in', matchingIds(db, 'product_words', words)),
    ]),
  )
}

/** Orders stock items by name when nothing else tells them apart. */
export const inItemOrder = <DB, TB extends keyof DB, Row>(
  items: SelectQueryBuilder<DB, TB, Row>,
): SelectQueryBuilder<DB, TB, Row> =>
  items
    .orderBy(sql`lower(coalesce(local.name, listed.name, ''))`)
    .orderBy(sql`coalesce(local.strength, listed.strength, '')`)
    .orderBy(sql`item.id`)

/** Adds the products, as this pharmacy sees them. A row whose product can't be read is left out. */
export const withProducts = async <R extends { stockItemId: string; productId: string }>(
  db: Db,
  scope: Scope,
  rows: readonly R[],
): Promise<(R & NamedItem)[]> => {
  const products = await readProducts(
    db,
    scope,
    rows.map(({ productId }) => productId),
  )
  return rows.flatMap(row => {
    const product = products.get(row.productId)
    if (!product) return []
    const { name, strength, form, baseUnit, packLevels } = product
    return [{ ...row, name, strength, form, baseUnit, packLevels }]
  })
}
