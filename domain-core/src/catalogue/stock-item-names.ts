import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { readProducts } from './products.ts'

const productsOf = preparedForTexts((db, p: { pharmacy: string }, ids) =>
  db
    .selectFrom('stock_items')
    .select(['id', 'product_id'])
    .where('id', 'in', ids)
    .where('pharmacy_id', '=', p.pharmacy),
)

/** What records call a stock item today: its product's name and strength. One that is not known here is left out. */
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
      return product ? [[id, [product.name, product.strength].filter(Boolean).join(' ')] as const] : []
    }),
  )
}
