import { countedUnit } from '@corvessa/domain-core/rules'
import { useId, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { isBarcode } from '../../../../kit/formats/barcode.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { parseMoney } from '../../../../kit/formats/money.ts'
import { FormDrawer } from '../../../../kit/inputs/dialogs.tsx'
import { preventDefaultHandler } from '../../../../kit/inputs/focus.ts'
import { useSending } from '../../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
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
    await execute({ type: 'priceStockItemLevel', stockItemId: stockItem.stockItemId, packLevel, price })
    return { ...pack, product: { ...product, stockItem: { ...stockItem, prices: [...stockItem.prices, ...prices] } } }
  }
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
  const id = useId()
  const box = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  const { busy, problem, say, send } = useSending({ otherProblem: 'error.other' })
  const { product, packLevel, quantity } = pack
  useRefusedScan(() => say(t('start.scannedIntoPrice')))
  const unpriced = product.packLevels.filter(({ name }) => priceOf(product, name) === undefined)

  const save = () => {
    const price = parseMoney(text, CURRENCY)
    if (isBarcode(text)) {
      setText('')
      say(t('start.scannedIntoPrice'))
    } else if (price === null) say(t('start.priceNeeded'))
    else send(() => pricedPack(pack, price), onPriced)
  }

  return (
    <FormDrawer
      id={id}
      title={t('start.title', { name: nameAndStrength(product) })}
      intro={t(product.stockItem ? 'start.introPack' : 'start.intro')}
      error={problem}
      busy={busy}
      confirmLabel={
        busy
          ? t('start.saving')
          : t('start.confirm', { quantity: formatCount(quantity), packLevel: countedUnit(packLevel, quantity) })
      }
      cancelLabel={t('start.back')}
      initialFocus={box}
      onConfirm={save}
      onCancel={onCancel}
    >
      <p className="buttons">
        <ProductTags product={product} />
      </p>
      <fieldset className="pack-choice" disabled={busy} onMouseDown={preventDefaultHandler}>
        <legend>{t('start.packLevel')}</legend>
        {unpriced.map(({ name, baseUnits }) => (
          <button
            key={name}
            type="button"
            className="chip"
            aria-pressed={name === packLevel}
            onClick={() => {
              onPack(name)
              say(null)
              box.current?.focus()
            }}
          >
            {t('start.packOption', {
              packLevel: name,
              baseUnits: formatCount(baseUnits),
              baseUnit: countedUnit(product.baseUnit, baseUnits),
            })}
          </button>
        ))}
      </fieldset>
      <div className="labelled">
        <label htmlFor={`${id}-price`}>{t('start.price', { packLevel })}</label>
        <div className="amount">
          {CURRENCY.code}
          <input
            id={`${id}-price`}
            ref={box}
            inputMode="decimal"
            autoComplete="off"
            placeholder={t('start.pricePlaceholder')}
            readOnly={busy}
            aria-invalid={problem !== null}
            value={text}
            onChange={event => {
              setText(event.target.value)
              say(null)
            }}
          />
        </div>
      </div>
      <p className="help">{t('start.noPin')}</p>
    </FormDrawer>
  )
}
