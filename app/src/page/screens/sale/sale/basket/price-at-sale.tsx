/*
 * Fits the shared first-price dialog to a sale: it gives the wording, the pack levels still
 * without a price, and the function that records the price. The other callbacks pass straight
 * through to the dialog.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { FirstPrice } from '../../../../dialogs/products/first-price.tsx'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { ProductTags } from '../../../../words/product-tags.tsx'
import { type PickedPack, priceOf } from './basket.ts'

const { execute } = writerClient

/** With the price that is given to the pack now. */
const pricedPack = async (pack: PickedPack, price: number): Promise<PickedPack> => {
  const { product, packLevel } = pack
  const { productId, stockItem } = product
  // Serves both branches: added to the prices of an existing stock item, or sent as the whole list
  // of a new one.
  const prices = [{ packLevel, price }]
  if (stockItem) {
    // A failure here rejects the promise, so the pack never comes back with a price that was not
    // recorded.
    await execute({ type: 'priceStockItemLevel', stockItemId: stockItem.stockItemId, packLevel, price })
    return { ...pack, product: { ...product, stockItem: { ...stockItem, prices: [...stockItem.prices, ...prices] } } }
  }
  // The new stock item starts with this one price. Its id goes into the returned pack, since a
  // line can't be made without a stock item.
  const { stockItemId } = await execute({ type: 'addStockItem', productId, prices, atSale: true })
  return { ...pack, product: { ...product, stockItem: { stockItemId, prices } } }
}

interface PriceAtSaleProps {
  pack: PickedPack
  onPack: (packLevel: string) => void
  onPriced: (pack: PickedPack) => void
  onCancel: () => void
}

/** A pack that was never sold here gets its price at the counter, so that the customer needn't wait for a manager. */
export const PriceAtSale = ({ pack, ...drawer }: PriceAtSaleProps) => {
  const { product, packLevel, quantity } = pack
  // The wording depends on whether the product has a stock item and only this pack lacks a price,
  // or has none at all.
  const intro = t(product.stockItem ? 'start.introPack' : 'start.intro')
  return (
    <FirstPrice
      {...drawer}
      title={t('start.title', { name: nameAndStrength(product) })}
      intro={`${intro} ${t('start.noPin')}`}
      baseUnit={product.baseUnit}
      packLevels={product.packLevels.filter(({ name }) => priceOf(product, name) === undefined)}
      packLevel={packLevel}
      record={price => pricedPack(pack, price)}
      otherProblem="error.other"
      confirmLabel={t('start.confirm', {
        quantity: formatCount(quantity),
        packLevel: countedUnit(packLevel, quantity),
      })}
      busyLabel={t('start.saving')}
      cancelLabel={t('start.back')}
      unasked="sale"
    >
      <p className="buttons">
        <ProductTags product={product} />
      </p>
    </FirstPrice>
  )
}
