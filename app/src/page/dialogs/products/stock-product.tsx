import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { FirstPrice } from './first-price.tsx'
import { type ProductToStock, productFullName } from './local-product.ts'

interface StockProductProps {
  product: ProductToStock
  cancelLabel: string
  /** As in `ModalDialog`. */
  unasked?: 'line'
  /** Also gets the pack that was priced. */
  onDone: (productId: string, stocked: { stockItemId: string; packLevel: string }) => void
  onCancel: () => void
}

/** Stocks a product of the Master Catalogue, with its first price. */
export const StockProduct = ({ product, onDone, ...drawer }: StockProductProps) => {
  const { productId, baseUnit, packLevels } = product
  const [packLevel, setPackLevel] = useState(packLevels[0]?.name ?? '')
  return (
    <FirstPrice
      {...drawer}
      {...{ baseUnit, packLevels, packLevel }}
      title={t('addLocal.priceTitle', { name: productFullName(product) })}
      onPack={setPackLevel}
      record={price => writerClient.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price }] })}
      otherProblem="stock.failed"
      confirmLabel={t('addLocal.stock')}
      busyLabel={t('addLocal.stocking')}
      onPriced={({ stockItemId }) => onDone(productId, { stockItemId, packLevel })}
    />
  )
}
