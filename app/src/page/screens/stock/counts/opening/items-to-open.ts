import type { RowOf } from '../../../../kit/clients/writer-client.ts'

/** A stock item, or a product that becomes one when it is counted. */
export type ItemToOpen = Pick<
  RowOf<'countItems'>,
  'productId' | 'name' | 'strength' | 'form' | 'baseUnit' | 'packLevels' | 'counted' | 'countedAt'
> & {
  /** Null where it isn't stocked yet. */
  stockItemId: string | null
}

type Product = RowOf<'searchProducts'>

/** A product for the opening count. The caller knows whether its stock item was counted already. */
export const itemOfProduct = (product: Product, counted = false): ItemToOpen => {
  const { productId, name, strength, form, baseUnit, packLevels, stockItem } = product
  const stockItemId = stockItem?.stockItemId ?? null
  return { stockItemId, productId, name, strength, form, baseUnit, packLevels, counted, countedAt: null }
}
