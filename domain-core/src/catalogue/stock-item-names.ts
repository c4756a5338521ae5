import { sql } from 'kysely'
import { unindexed } from '../database/dialect.ts'
import { keptAnswer } from '../database/noted-changes.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import { inTurns } from '../database/turns.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { loadedCopy } from './master-catalogue/master-catalogue.ts'
import { readProducts } from './products.ts'

const productsOf = preparedForTexts((db, p: { pharmacy: string }, ids) =>
  db
    .selectFrom('stock_items')
    .select(['id', 'product_id'])
    .where('id', 'in', ids)
    .where(unindexed(db, sql.ref<string>('pharmacy_id')), '=', p.pharmacy),
)

/** The names of stock items as they are today: the product's name and strength. Unknown ones are left out. */
export const readStockItemNames = async (
  db: Db,
  scope: Scope,
  stockItemIds: readonly string[],
): Promise<Map<string, string>> => {
  const items = await productsOf(db, { pharmacy: scope.pharmacyId }, [...new Set(stockItemIds)])
  const products = await readProducts(
    db,
    scope,
    items.map(item => item.product_id),
  )
  return new Map(
    items.flatMap(({ id, product_id }) => {
      const product = products.get(product_id)
      return product ? [[id, nameOf(product)] as const] : []
    }),
  )
}

/** The same for records that name a stock item or a product. */
export const readNamesOfGoods = async (
  db: Db,
  scope: Scope,
  ids: readonly (string | null)[],
): Promise<Map<string, string>> => {
  const asked = ids.filter(id => id !== null)
  if (asked.length === 0) return new Map()
  const names = await readStockItemNames(db, scope, asked)
  const products = await readProducts(
    db,
    scope,
    asked.filter(id => !names.has(id)),
  )
  for (const [id, product] of products) names.set(id, nameOf(product))
  return names
}

const nameOf = ({ name, strength }: { name: string; strength: string | null }): string =>
  [name, strength].filter(Boolean).join(' ')

/** How many stock items are read before sales get their turn. */
const ITEMS = 250

/** Reads something of every stock item, part by part, so that sales get their turn in between. */
export const ofEveryItem = async <R>(
  db: Db,
  read: (stockItemIds: readonly string[]) => Promise<readonly R[]>,
): Promise<R[]> => {
  const items = await db.selectFrom('stock_items').select('id').execute()
  return inTurns(
    items.map(({ id }) => id),
    ITEMS,
    read,
  )
}

const goodsNames = preparedForTexts((db, p: { pharmacy: string }, ids) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('products as local', 'local.id', 'item.product_id')
    .leftJoin('catalogue_products as listed', 'listed.id', 'item.product_id')
    .select(['item.id', 'local.name as own', 'listed.name'])
    .where('item.id', 'in', ids)
    .where(unindexed(db, sql.ref<string>('item.pharmacy_id')), '=', p.pharmacy),
)

const readGoodsNames = async (db: Db, { pharmacyId }: Scope): Promise<ReadonlyMap<string, string>> => {
  const names = await ofEveryItem(db, ids => goodsNames(db, { pharmacy: pharmacyId }, ids))
  return new Map(names.map(({ id, own, name }) => [id, own ?? name ?? '']))
}

/**
 * The product's name for each stock item of the pharmacy, for lists that are searched by it. Read again only when a name may
 * have changed.
 */
export const openGoodsNames = (scope: Scope) => {
  const names = keptAnswer<ReadonlyMap<string, string>>()
  return async (db: Db): Promise<ReadonlyMap<string, string>> =>
    names(db, { tables: ['stock_items', 'products'], copy: await loadedCopy(db) }, () => readGoodsNames(db, scope))
}
