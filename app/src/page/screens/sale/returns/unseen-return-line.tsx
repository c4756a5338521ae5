import type { KeyboardEvent, RefObject } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { typedMoney } from '../../../kit/formats/money.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import type { UnseenLine } from './unseen-lines.ts'

interface UnseenReturnLineProps {
  line: UnseenLine
  /** The number of the line, from 1. */
  number: number
  quantityBox: RefObject<HTMLInputElement | null> | undefined
  onChange: (changes: Partial<UnseenLine>) => void
  onRemove: () => void
  onConfirm: () => void
}

export const UnseenReturnLine = (props: UnseenReturnLineProps) => {
  const { line, number, quantityBox, onChange, onRemove, onConfirm } = props
  const confirms = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    onConfirm()
  }
  const pickPack = (packLevel: string) => {
    const price = line.prices.find(level => level.packLevel === packLevel)?.price
    onChange({ packLevel, ...(price !== undefined && { price: typedMoney(price) }) })
  }

  return (
    <li>
      <div className="unseen-name">
        <b>{line.name}</b>
        <button
          type="button"
          className="button button-quiet unseen-remove"
          aria-label={t('unseenReturn.remove', { line: number })}
          onClick={onRemove}
        >
          <Icon name="trash" />
        </button>
      </div>
      <div className="unseen-boxes">
        <div className="labelled">
          <span className="help">{t('unseenReturn.col.pack')}</span>
          <select
            className="field"
            aria-label={t('unseenReturn.label.pack', { line: number })}
            value={line.packLevel}
            onChange={event => pickPack(event.target.value)}
          >
            {line.prices.map(({ packLevel }) => (
              <option key={packLevel}>{packLevel}</option>
            ))}
          </select>
        </div>
        <div className="labelled">
          <span className="help">{t('unseenReturn.col.quantity')}</span>
          <input
            ref={quantityBox}
            className="field"
            inputMode="numeric"
            autoComplete="off"
            aria-label={t('unseenReturn.label.quantity', { line: number })}
            value={line.quantity}
            onChange={event => onChange({ quantity: event.target.value })}
            onKeyDown={confirms}
          />
        </div>
        <div className="labelled">
          <span className="help">{t('unseenReturn.col.price')}</span>
          <input
            className="field"
            inputMode="decimal"
            autoComplete="off"
            aria-label={t('unseenReturn.label.price', { line: number })}
            value={line.price}
            onChange={event => onChange({ price: event.target.value })}
            onKeyDown={confirms}
          />
        </div>
        <div className="labelled">
          <span className="help">{t('unseenReturn.col.back')}</span>
          <label className="unseen-restock">
            <input
              type="checkbox"
              checked={line.restock}
              onChange={event => onChange({ restock: event.target.checked })}
              onKeyDown={confirms}
            />
            {t('unseenReturn.toShelf')}
          </label>
        </div>
      </div>
    </li>
  )
}
