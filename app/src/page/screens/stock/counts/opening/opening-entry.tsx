import { BATCH_NUMBER_MAX, countedUnit } from '@corvessa/domain-core/rules'
import { type ReactNode, type RefObject, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { FirstPriceField } from '../../../../dialogs/products/first-price.tsx'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../../kit/formats/money.ts'
import { AmountField, Field, MonthField, SelectField } from '../../../../kit/inputs/field.tsx'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../../../kit/inputs/sending.ts'
import { marks } from '../../../../kit/keys/marks.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { CountBoxes } from '../../count-boxes.tsx'
import { baseUnitsText, countBoxesOf } from '../../counted-packs.ts'
import type { ItemToOpen } from './items-to-open.ts'
import {
  buildOpeningCount,
  isUntouched,
  newOpeningBatch,
  newOpeningForm,
  type OpeningBatch,
  type OpeningForm,
  openingProblemText,
  openingTotal,
} from './opening-form.ts'
import { isCountedNow } from './use-items-to-open.ts'

interface OpeningEntryProps {
  item: ItemToOpen
  /** What was typed for this item before another one was looked at. */
  typed: OpeningForm | undefined
  onType: (form: OpeningForm) => void
  firstBox: RefObject<HTMLInputElement | null>
  /** Called when somebody begins to type here. */
  onFocus: () => void
  onRecorded: (text: string) => void
  /**
   * Called when the count was refused since the item is counted already: at another PC, or by this very count, whose answer was
   * lost.
   */
  onCountedAlready: () => void
}

const PRICE = 'price'

/** The opening count of one stock item: how many are on the shelf, batch by batch. */
export const OpeningEntry = (props: OpeningEntryProps) => {
  const { item, typed, onType, firstBox, onFocus, onRecorded, onCountedAlready } = props
  const [form, setForm] = useState(() => typed ?? newOpeningForm(item, item.stockItemId !== null))
  const { busy, problem, wrongBox, say, send, formRef } = useSending({
    otherProblem: 'stock.failed',
    // Who presses the next item meanwhile is shown that one.
    meanwhile: 'clicksWait',
  })
  const recordButton = useRef<HTMLButtonElement>(null)
  useRefusedScan(() => {
    say(t('counting.scanned'))
    // The number typed next is the count of the scanned pack. In none of these boxes, it goes into the search.
    recordButton.current?.focus()
  })
  /** The batch that was added last. Its first box gets the focus, since its count is typed next. */
  const [added, setAdded] = useState<number | null>(null)
  const { price, batches } = form
  const name = nameAndStrength(item)
  const total = openingTotal(item, form)
  const levels = item.packLevels.map(level => ({ value: level.name, label: level.name }))

  const change = (changed: Partial<typeof form>) => {
    const next = { ...form, ...changed }
    setForm(next)
    onType(next)
    say(null)
  }
  const changeBatch = (batch: OpeningBatch, changed: Partial<OpeningBatch>) =>
    change({ batches: batches.map(one => (one === batch ? { ...one, ...changed } : one)) })

  const addBatch = () => {
    const key = Math.max(0, ...batches.map(batch => batch.key)) + 1
    setAdded(key)
    change({ batches: [...batches, newOpeningBatch(item, key)] })
  }

  /** The pressed button disappears too: the focus goes to the boxes that are left. */
  const removeBatch = (batch: OpeningBatch) => {
    flushSync(() => change({ batches: batches.filter(one => one !== batch) }))
    firstBox.current?.focus()
    firstBox.current?.select()
  }

  const record = () =>
    send(
      async () => {
        const built = buildOpeningCount(item, form)
        if (!built.ok) {
          const text = openingProblemText(built.problem, built.batch, batches.length)
          return refuseForm(text, built.batch === null ? PRICE : `${built.problem} ${built.batch}`)
        }
        const { prices, batches: counted } = built
        const what =
          item.stockItemId === null ? { productId: item.productId, prices } : { stockItemId: item.stockItemId }
        try {
          const recorded = await writerClient.execute({ type: 'recordOpeningCount', ...what, batches: counted })
          return { ...recorded, pricedAlready: prices[0] ? await pricedAlready(recorded.stockItemId, prices[0]) : '' }
        } catch (error) {
          if (await isCountedNow(item).catch(() => false)) return null
          throw error
        }
      },
      recorded => {
        if (!recorded) return onCountedAlready()
        const quantity = baseUnitsText(recorded.counted, item.baseUnit)
        onRecorded(`${t('opening.recorded', { name, quantity })} ${recorded.pricedAlready}`.trim())
      },
    )
  const recordAtEnter = {
    onKeyDown: (event: { key: string; preventDefault: () => void }) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      record()
    },
  }

  return (
    <>
      <header className="side-head">
        <div>
          <p className="help">{t('counting.entryTitle')}</p>
          <h1>{name}</h1>
        </div>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its boxes are what has the focus */}
      <div
        className="side-body opening-entry"
        {...marks({ scansGoOn: isUntouched(form) })}
        ref={formRef}
        onFocus={onFocus}
      >
        {price && (
          <section className="opening-price">
            <p className="help">{t('opening.priceHelp')}</p>
            <div className="side-by-side">
              <SelectField
                label={t('opening.pricePack')}
                options={levels}
                value={price.packLevel}
                onChange={packLevel => change({ price: { ...price, packLevel } })}
              />
              <FirstPriceField
                packLevel={price.packLevel}
                value={price.text}
                invalid={wrongBox === PRICE}
                onChange={text => change({ price: { ...price, text } })}
                {...recordAtEnter}
              />
            </div>
          </section>
        )}
        {batches.map((batch, place) => {
          const number = place + 1
          return (
            <fieldset key={batch.key} className="opening-batch">
              {batches.length > 1 && (
                <legend>
                  {t('opening.batch', { number })}
                  <button
                    type="button"
                    className="clear"
                    aria-label={t('opening.removeBatch', { number })}
                    onClick={() => removeBatch(batch)}
                  >
                    <Icon name="close" size={16} />
                  </button>
                </legend>
              )}
              <CountBoxes
                name={name}
                units={countBoxesOf(item)}
                baseUnit={item.baseUnit}
                draft={batch.draft}
                invalid={wrongBox === `notWhole ${number}` || wrongBox === `empty ${number}`}
                firstBox={place === 0 ? firstBox : undefined}
                autoFocus={batch.key === added}
                onChange={draft => changeBatch(batch, { draft })}
                onSubmit={record}
              />
              <BatchDetails
                typed={[batch.batchNumber, batch.expiry, batch.cost].some(text => text !== '')}
                wrong={wrongBox === `expiry ${number}` || wrongBox === `cost ${number}`}
              >
                <Field
                  label={t('opening.batchNumber')}
                  maxLength={BATCH_NUMBER_MAX}
                  value={batch.batchNumber}
                  onChange={batchNumber => changeBatch(batch, { batchNumber })}
                  {...recordAtEnter}
                />
                <MonthField
                  label={t('opening.expiry')}
                  value={batch.expiry}
                  invalid={wrongBox === `expiry ${number}`}
                  onChange={expiry => changeBatch(batch, { expiry })}
                  {...recordAtEnter}
                />
                <AmountField
                  label={t('opening.cost', { packLevel: batch.costPackLevel, currency: CURRENCY.code })}
                  value={batch.cost}
                  invalid={wrongBox === `cost ${number}`}
                  onChange={cost => changeBatch(batch, { cost })}
                  {...recordAtEnter}
                />
                <SelectField
                  label={t('opening.costPack')}
                  options={levels}
                  value={batch.costPackLevel}
                  onChange={costPackLevel => changeBatch(batch, { costPackLevel })}
                />
              </BatchDetails>
            </fieldset>
          )
        })}
        <button type="button" className="button button-quiet" onClick={addBatch}>
          <Icon name="plus" />
          {t('opening.anotherBatch')}
        </button>
      </div>
      <footer className="side-foot">
        <ErrorLine>{problem}</ErrorLine>
        {batches.length > 1 && (
          <p className="opening-total">
            {t('counting.total', { quantity: total, baseUnit: countedUnit(item.baseUnit, total) })}
          </p>
        )}
        <button
          ref={recordButton}
          type="button"
          className="button button-go"
          aria-busy={busy}
          disabled={busy}
          onClick={record}
        >
          {t('opening.record')}
          <KeyCap>{t('counting.recordKey')}</KeyCap>
        </button>
      </footer>
    </>
  )
}

/** Says so when another PC has stocked the product meanwhile: its prices stand, and the typed one isn't used. */
const pricedAlready = async (stockItemId: string, typed: { packLevel: string; price: number }): Promise<string> => {
  const { stockItem } = await writerClient.query({ type: 'product', stockItemId }).catch(() => ({ stockItem: null }))
  const prices = stockItem?.prices ?? []
  if (prices.some(({ packLevel, price }) => packLevel === typed.packLevel && price === typed.price)) return ''
  const each = prices.map(({ packLevel, price }) =>
    t('opening.priceOfPack', { price: formatLocalMoney(price), packLevel }),
  )
  return each.length === 0 ? '' : t('opening.pricedAlready', { prices: each.join(t('list.separator')) })
}

interface BatchDetailsProps {
  /** Whether some of it was typed already, before another item was looked at. */
  typed: boolean
  wrong: boolean
  children: ReactNode
}

/** Boxes that few people fill in: they are folded away, unless they hold something or are wrong. */
const BatchDetails = ({ typed, wrong, children }: BatchDetailsProps) => {
  const [open, setOpen] = useState(typed)
  if (wrong && !open) setOpen(true)
  return (
    <details open={open} onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>
        {t('opening.details')} <span className="help">{t('opening.detailsOptional')}</span>
      </summary>
      <div className="opening-details">{children}</div>
    </details>
  )
}
