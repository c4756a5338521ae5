/**
 * All that a pharmacy could stock: what the Master Catalogue lists and what the business added itself, in one list and
 * in the order of their names.
 */
import { type Expression, type SelectQueryBuilder, sql } from 'kysely'
import { textsOf } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { matchingIds } from '../database/words.ts'
import type { ListPage, PRODUCT_SORTS } from '../vocabulary/lists.ts'
import { countRows, offsetPage } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { mergedLocalIds } from './merges/followed-merges.ts'

/** Written as in the indexes of both tables, so that the first page is read without sorting ten thousand products. */
const columns = [
  'id',
  'name',
  sql<string>`lower("name")`.as('folded'),
  sql<string>`coalesce("strength", '')`.as('strength_text'),
] as const

/**
 * Selects the products that have, for each word, one that begins with it, and that meet the conditions on `product`. A local
 * product that was merged is there as the catalogue's product.
 */
export const everyProduct = (
  db: Db,
  { businessId, pharmacyId }: Scope,
  words: string[] = [],
  conditions: readonly Expression<boolean>[] = [],
) => {
  let listed = db.selectFrom('catalogue_products as product').select(columns)
  let local = db
    .selectFrom('products as product')
    .select(columns)
    .where('business_id', '=', businessId)
    .where('id', 'not in', mergedLocalIds(db, pharmacyId))
  if (words.length > 0) {
    listed = listed.where('id', 'in', matchingIds(db, 'catalogue_words', words))
    local = local.where('id', 'in', matchingIds(db, 'product_words', words))
  }
  for (const condition of conditions) {
    listed = listed.where(condition)
    local = local.where(condition)
  }
  return listed.unionAll(local)
}

export const inNameOrder = <DB, TB extends keyof DB, Row>(
  products: SelectQueryBuilder<DB, TB, Row>,
  direction: 'asc' | 'desc',
) =>
  ['folded', 'name', 'strength_text', 'id'].reduce((inOrder, key) => inOrder.orderBy(sql.ref(key), direction), products)

interface PageOfProducts {
  words: string[]
  /** Conditions on the row `product`. */
  conditions: readonly Expression<boolean>[]
  /** The ids of products that are left out. */
  hidden: readonly string[]
  sort: (typeof PRODUCT_SORTS)[number]
  offset: number
  limit: number
}

/** Reads the ids of one page of all products. */
export const pageOfProducts = async (
  db: Db,
  scope: Scope,
  { words, conditions, hidden, sort, offset, limit }: PageOfProducts,
): Promise<ListPage<string>> => {
  const left = textsOf(db, hidden)
  const matching = (condition?: Expression<boolean>) =>
    everyProduct(db, scope, words, condition ? [...conditions, condition] : conditions)
  const isShown = sql<boolean>`product.id not in ${left}`
  const isHidden = sql<boolean>`product.id in ${left}`
  const found = await inNameOrder(matching(isShown), sort === 'name' ? 'asc' : 'desc')
    .limit(limit + 1)
    .offset(offset)
    .execute()
  const count = (products: ReturnType<typeof matching>) => countRows(db.selectFrom(products.as('product')))
  // Few products are hidden. Where no word narrows the list, they are counted apart: to look each of all products up among them
  // takes longer than everything else.
  const total =
    words.length > 0 ? await count(matching(isShown)) : (await count(matching())) - (await count(matching(isHidden)))
  const { rows, ...page } = offsetPage(found, offset, limit, total)
  return { ...page, rows: rows.map(({ id }) => id) }
}

/**
 * Whether this pharmacy stocks the row `product`. Also true for a local product that was merged onto one that this PC's
 * catalogue lacks.
 */
export const isStocked = ({ pharmacyId }: Scope) => sql<boolean>`(
  exists (select 1 from stock_items where pharmacy_id = ${pharmacyId} and product_id = product.id)
  or product.id in (select stocked_for from stock_items
    where pharmacy_id = ${pharmacyId} and product_id <> stocked_for))`
