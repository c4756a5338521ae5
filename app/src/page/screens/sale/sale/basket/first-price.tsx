/*
 * Asks for the first price of a pack that has none, in a form drawer, and records it before the
 * pack goes on. On confirming, the typed price is read, pricedPack sends the command, and onPriced
 * gets a copy of the pack that holds the price. The chosen pack level belongs to the parent: a
 * pick goes out through onPack and comes back in the pack prop.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { PackChoice } from '../../../../dialogs/products/pack-choice.tsx'
import { useFirstPrice } from '../../../../dialogs/products/use-first-price.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { AmountField } from '../../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../../kit/inputs/form-drawer.tsx'
import { ProductTags } from '../../../../words/product-tags.tsx'
import { type PickedPack, priceOf } from './basket.ts'
import './price-change.css'

const { execute } = writerClient

/** With the price that is given to the pack now. */
const pricedPack = async (pack: PickedPack, price: number): Promise<PickedPack> => {
  const { product, packLevel } = pack
  const { productId, stockItem } = product
  const prices = [{ packLevel, price }]
  if (stockItem) {
    // Awaited before the copy is made, so a command that fails throws and no priced pack is
    // returned.
    await execute({ type: 'priceStockItemLevel', stockItemId: stockItem.stockItemId, packLevel, price })
    // Copies each level of the object instead of changing the product that was passed in. priceOf
    // takes the first entry of a pack level, so adding at the end works because the level had no
    // price before.
    return { ...pack, product: { ...product, stockItem: { ...stockItem, prices: [...stockItem.prices, ...prices] } } }
  }
  // Without a stock item, one command creates it together with its price. The id in the answer is
  // needed later, as the basket builds its line keys from it.
  const { stockItemId } = await execute({ type: 'addStockItem', productId, prices, atSale: true })
  return { ...pack, product: { ...product, stockItem: { stockItemId, prices } } }
}

interface FirstPriceProps {
  pack: PickedPack
  onPack: (packLevel: string) => void
  onPriced: (pack: PickedPack) => void
  onCancel: () => void
}

/** A pack that was never sold here gets its price at the counter, so that the customer needn't wait for a manager. */
export const FirstPrice = ({ pack, onPack, onPriced, onCancel }: FirstPriceProps) => {
  const { form, readPrice } = useFirstPrice('error.other')
  const { product, packLevel, quantity } = pack
  // Tests for undefined, so a level with a price of 0 counts as priced and is not offered.
  const unpriced = product.packLevels.filter(({ name }) => priceOf(product, name) === undefined)

  return (
    <FormDrawer
      form={form}
      title={t('start.title', { name: nameAndStrength(product) })}
      intro={t(product.stockItem ? 'start.introPack' : 'start.intro')}
      confirmLabel={t('start.confirm', {
        quantity: formatCount(quantity),
        packLevel: countedUnit(packLevel, quantity),
      })}
      busyLabel={t('start.saving')}
      cancelLabel={t('start.back')}
      onConfirm={() => form.send(async () => pricedPack(pack, readPrice()), onPriced)}
      onCancel={onCancel}
      unasked="sale"
    >
      <p className="buttons">
        <ProductTags product={product} />
      </p>
      <PackChoice
        packLevels={unpriced}
        picked={packLevel}
        textOf={({ name, baseUnits }) =>
          t('start.packOption', {
            packLevel: name,
            baseUnits: formatCount(baseUnits),
            baseUnit: countedUnit(product.baseUnit, baseUnits),
          })
        }
        disabled={form.busy}
        onPick={name => {
          // The parent holds the choice, so it is told of it; focus then moves to the price, which
          // can be typed at once.
          onPack(name)
          form.change({})
          form.focus('price')
        }}
      />
      <AmountField
        large
        label={t('start.price', { packLevel })}
        placeholder={t('start.pricePlaceholder')}
        {...form.box('price')}
      />
      <p className="help">{t('start.noPin')}</p>
    </FormDrawer>
  )
}
