/*
 * Draws one basket line as a list item, with its quantity stepper, total, price and batch. It
 * keeps no state of its own: a press goes out through a callback, and the changed line comes back
 * as a prop. The price part and the batch part are small components that read the same line. The
 * batch parts and the stock warning also need the stock record, so they stay away while there is
 * none.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import type { ReactNode } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { formatCount, formatDay } from '../../../../kit/formats/days.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../../kit/formats/money.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { intoSight } from '../../../../kit/inputs/into-sight.ts'
import { type BasketItem, basketLinePrice, basketLineTotal, type SaleStockRecord } from './basket.ts'
import { lineDiscountOf, shareText } from './line-price.ts'

interface BasketLineProps {
  line: BasketItem
  /**
   * Undefined while the item has no stock record; then the batch, the chooser and the warning are
   * left out, even when oversold is true.
   */
  record: SaleStockRecord | undefined
  /**
   * Goes by stock item, not by line: two lines that sell the same item in different packs are both
   * marked.
   */
  oversold: boolean
  /** The quantity while it is typed; null shows it. */
  quantityBox: ReactNode
  choosing: boolean
  /**
   * Gets -1 or 1, counted in packs. A step down from 1 makes 0, and the basket then drops the
   * line.
   */
  onStep: (step: number) => void
  onEditQuantity: () => void
  onChangePrice: () => void
  onChooseBatch: () => void
  onBatch: (batchId: string) => void
}

export const BasketLine = ({ line, record, oversold, quantityBox, choosing, ...on }: BasketLineProps) => {
  const { name, packLevel, quantity } = line
  return (
    <li className="line">
      <b className="line-name">{name}</b>
      <span className="stepper">
        <button
          type="button"
          className="stepper-key"
          aria-label={t('basket.decrease', { packLevel, name })}
          onClick={() => on.onStep(-1)}
        >
          <Icon name="minus" size={16} />
        </button>
        {quantityBox ?? (
          <button
            type="button"
            className="stepper-key figures"
            aria-label={`${t('basket.editQuantity', { packLevel, name })}: ${quantity}`}
            onClick={on.onEditQuantity}
          >
            {formatCount(quantity)}
          </button>
        )}
        <button
          type="button"
          className="stepper-key"
          aria-label={t('basket.increase', { packLevel, name })}
          onClick={() => on.onStep(1)}
        >
          <Icon name="plus" size={16} />
        </button>
      </span>
      <LocalMoney>{basketLineTotal(line)}</LocalMoney>
      <span className="help line-facts">
        <LinePrice line={line} onPress={on.onChangePrice} />
        {record && <LineBatch line={line} record={record} open={choosing} onPress={on.onChooseBatch} />}
      </span>
      {oversold && record && (
        <span className="line-warning warning" role="status">
          {t('basket.oversold', {
            quantity: formatCount(record.sellableQuantity),
            baseUnit: countedUnit(record.baseUnit, record.sellableQuantity),
          })}
        </span>
      )}
      {choosing && record && <BatchChooser line={line} record={record} onBatch={on.onBatch} />}
    </li>
  )
}

const LinePrice = ({ line, onPress }: { line: BasketItem; onPress: () => void }) => {
  const { name, packLevel, unitPrice, priceChange, quantity } = line
  const price = t('basket.linePrice', { packLevel, price: formatLocalMoney(basketLinePrice(line)) })
  // With a list price of 1000, a changed price of 900 and 3 packs, amount is (1000 - 900) * 3 =
  // 300. At 1100 it is -300, and the sign picks the wording for a raised price.
  const { amount, percent } = lineDiscountOf(unitPrice, basketLinePrice(line), quantity)
  const share = percent === null ? '' : shareText(percent)
  return (
    <>
      <button
        type="button"
        className="line-fact"
        aria-label={`${t('price.change', { name })}: ${price}`}
        onClick={onPress}
      >
        {price}
      </button>
      {priceChange && (
        <>
          <s>{formatLocalMoney(unitPrice)}</s>
          <span className="tag">{t(amount >= 0 ? 'price.tag' : 'price.tagRaised', { share })}</span>
        </>
      )}
    </>
  )
}

type Batch = SaleStockRecord['batches'][number]

/**
 * Used by the line's button and by the chooser, so that a batch reads the same in both. A missing
 * number or expiry gets words in its place.
 */
const batchOptionText = ({ batchNumber, expiry }: Batch): string =>
  t('batch.option', {
    batchNumber: batchNumber ?? t('batch.noNumber'),
    expiry: expiry ? formatDay(expiry) : t('batch.unknownExpiry'),
  })

/**
 * A batch that a person picked for the line goes before the one that the record picked. Undefined
 * when the id is not among the record's batches, as with an empty list.
 */
const batchInUse = ({ batchId }: BasketItem, { batches, pickedBatchId }: SaleStockRecord): Batch | undefined =>
  batches.find(batch => batch.batchId === (batchId ?? pickedBatchId))

interface LineBatchProps {
  line: BasketItem
  record: SaleStockRecord
  open: boolean
  onPress: () => void
}

const LineBatch = ({ line, record, open, onPress }: LineBatchProps) => {
  const inUse = batchInUse(line, record)
  if (!inUse) {
    // No batch is in use here. One expired batch in the list is enough for the warning; an empty
    // list gets the plain text.
    const expired = record.batches.some(batch => batch.expired)
    return expired ? <span className="warning">{t('batch.onlyExpired')}</span> : <span>{t('batch.none')}</span>
  }
  const text = batchOptionText(inUse)
  return (
    <button
      type="button"
      className="line-fact"
      aria-expanded={open}
      aria-label={`${t('batch.change', { name: line.name })}: ${text}`}
      onClick={onPress}
    >
      {text}
    </button>
  )
}

interface BatchChooserProps {
  line: BasketItem
  record: SaleStockRecord
  onBatch: (batchId: string) => void
}

const BatchChooser = ({ line, record, onBatch }: BatchChooserProps) => {
  // Comes out of the same array that is mapped below, so comparing the objects with === finds the
  // pressed button.
  const inUse = batchInUse(line, record)
  const noteOf = ({ batchId, quantity, expired }: Batch): string => {
    // Comes first, so an expired batch shows no count. Its button is disabled too.
    if (expired) return t('batch.expired')
    const left = t('batch.left', {
      quantity: formatCount(quantity),
      baseUnit: countedUnit(record.baseUnit, quantity),
    })
    // Follows the record's own pick and not the line's, so the mark stays on its batch when a
    // person chooses another.
    return batchId === record.pickedBatchId ? [left, t('batch.soonest')].join(t('list.separator')) : left
  }
  // As a ref, intoSight is handed the fieldset when the chooser is mounted, which happens each
  // time it is opened.
  return (
    <fieldset className="batches" ref={intoSight}>
      <legend className="help">{t('batch.pickerTitle', { name: line.name })}</legend>
      {record.batches.map(batch => (
        <button
          key={batch.batchId}
          type="button"
          className="batch"
          disabled={batch.expired}
          aria-pressed={batch === inUse}
          onClick={() => onBatch(batch.batchId)}
        >
          <b>{batchOptionText(batch)}</b>
          <span className="help">{noteOf(batch)}</span>
        </button>
      ))}
    </fieldset>
  )
}
