import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { AmountField } from '../../kit/inputs/field.tsx'
import { FormDrawer } from '../../kit/inputs/form-drawer.tsx'
import { digitOf } from '../../kit/keys/digit.ts'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import { type ProductToStock, packOptionText, productFullName } from './local-product.ts'
import { PackChoice } from './pack-choice.tsx'
import { useFirstPrice } from './use-first-price.ts'

interface StockProductProps {
  product: ProductToStock
  cancelLabel: string
  /** As in `ModalDialog`. */
  unasked?: 'line'
  onDone: (productId: string, stockItemId: string) => void
  onCancel: () => void
}

/** Stocks a product of the Master Catalogue, with its first price. */
export const StockProduct = ({ product, cancelLabel, unasked, onDone, onCancel }: StockProductProps) => {
  const { productId, baseUnit, packLevels } = product
  const [packLevel, setPackLevel] = useState(packLevels[0]?.name ?? '')
  const { form, readPrice } = useFirstPrice('stock.failed')

  const stock = async () =>
    writerClient.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: readPrice() }] })

  const pick = (name: string) => {
    setPackLevel(name)
    form.change({})
  }

  return (
    <FormDrawer
      form={form}
      title={t('addLocal.priceTitle', { name: productFullName(product) })}
      confirmLabel={t('addLocal.stock')}
      busyLabel={t('addLocal.stocking')}
      cancelLabel={cancelLabel}
      unasked={unasked}
      onConfirm={() => form.send(stock, ({ stockItemId }) => onDone(productId, stockItemId))}
      onCancel={onCancel}
    >
      <PackChoice
        packLevels={packLevels}
        picked={packLevel}
        textOf={level => packOptionText(level, baseUnit)}
        disabled={form.busy}
        onPick={pick}
        keyOf={place => (place < 9 ? t('groups.keyCap', { digit: place + 1 }) : null)}
      />
      <AmountField
        large
        label={t('start.price', { packLevel })}
        placeholder={t('start.pricePlaceholder')}
        {...form.box('price')}
      />
      <PlaceKeys
        onPlace={place => {
          const level = packLevels[place]
          if (level && !form.busy) pick(level.name)
        }}
      />
    </FormDrawer>
  )
}

/** Calls `onPlace` for Alt and a digit, which pick the product or the pack at that place of a dialog. */
export const PlaceKeys = ({ onPlace }: { onPlace: (place: number) => void }) => {
  useWindowKeys(event => {
    const digit = event.altKey ? digitOf(event) : 0
    if (digit === 0) return
    event.preventDefault()
    onPlace(digit - 1)
  })
  return null
}
