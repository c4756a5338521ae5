import { countedUnit } from '@corvessa/domain-core/rules'
import type { RefObject } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { focusNumberAfterClick } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ChipGroup } from '../../../kit/lists/chips.tsx'
import type { LineChoice, SaleLine } from './return-choice.ts'

const PLACES = ['shelf', 'writeOff'] as const

interface ReturnLineProps {
  line: SaleLine
  choice: LineChoice
  box: RefObject<HTMLInputElement | null> | undefined
  invalid: boolean
  onQuantity: (typed: string) => void
  onStep: (step: 1 | -1) => void
  onRestock: (restock: boolean) => void
}

/** A line of the sale: how much of it comes back, and whether it can be sold again. */
export const ReturnLine = ({ line, choice, box, invalid, onQuantity, onStep, onRestock }: ReturnLineProps) => {
  const { name, packLevel, quantity, returned, returnable, batchNumber } = line
  const facts = [
    t('returns.lineSold', {
      quantity: formatCount(quantity),
      packLevel: countedUnit(packLevel, quantity),
      price: formatLocalMoney(line.unitPrice),
    }),
    returned > 0 && t('returns.lineReturned', { count: formatCount(returned) }),
    batchNumber !== null && t('returns.lineBatch', { batch: batchNumber }),
  ].filter(text => text !== false)

  return (
    <li>
      <p>
        <b>{name}</b> <span className="help">{facts.join(t('list.separator'))}</span>
      </p>
      {returnable === 0 ? (
        <span className="tag">{t('returns.returnedTag')}</span>
      ) : (
        // biome-ignore lint/a11y/useKeyWithClickEvents: after a key, the focus stays on the button
        // biome-ignore lint/a11y/noStaticElementInteractions: its box and buttons are what has the focus
        <div className="return-controls" onClick={focusNumberAfterClick}>
          <span className="count-box">
            <button
              type="button"
              className="button"
              aria-label={t('returns.decrease', { name })}
              disabled={Number(choice.quantity) === 0}
              onClick={() => onStep(-1)}
            >
              <Icon name="minus" size={16} />
            </button>
            <input
              ref={box}
              className="field"
              inputMode="numeric"
              autoComplete="off"
              aria-label={t('returns.quantityLabel', { packLevel, name })}
              placeholder="0"
              aria-invalid={invalid}
              value={choice.quantity}
              onChange={event => onQuantity(event.target.value)}
              onKeyDown={event => {
                if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
                event.preventDefault()
                onStep(event.key === 'ArrowUp' ? 1 : -1)
              }}
            />
            <button
              type="button"
              className="button"
              aria-label={t('returns.increase', { name })}
              disabled={Number(choice.quantity) >= returnable}
              onClick={() => onStep(1)}
            >
              <Icon name="plus" size={16} />
            </button>
          </span>
          <span className="help">{t('returns.ofReturnable', { count: formatCount(returnable) })}</span>
          <ChipGroup
            label={t('returns.whereTo', { name })}
            values={PLACES}
            value={choice.restock ? 'shelf' : 'writeOff'}
            labelOf={place => t(place === 'shelf' ? 'returns.toShelf' : 'returns.writeOff')}
            onChange={place => onRestock(place === 'shelf')}
          />
        </div>
      )}
    </li>
  )
}
