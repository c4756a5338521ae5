import type { RefObject } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { CURRENCY } from '../../kit/formats/country.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { preventDefaultHandler } from '../../kit/inputs/focus.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { marks } from '../../kit/keys/marks.ts'
import { type CashCountForm, type CountBox, noteLabel, wholeCountOf } from './cash-count.ts'

interface CountRowsProps {
  form: CashCountForm
  active: CountBox
  activeField: RefObject<HTMLInputElement | null>
  wrong: CountBox | null
  busy: boolean
  onActive: (box: CountBox) => void
  onType: (box: CountBox, text: string) => void
  /** Adds one note, or takes one away. */
  onStep: (note: number, by: 1 | -1) => void
}

/** A drawer's notes, one row each, and all its coins as one amount. */
export const CountRows = ({ form, active, activeField, wrong, busy, onActive, onType, onStep }: CountRowsProps) => {
  const fieldOf = (box: CountBox, text: string) => ({
    ref: box === active ? activeField : undefined,
    className: 'field',
    autoComplete: 'off',
    readOnly: busy,
    'aria-invalid': box === wrong,
    value: text,
    onFocus: () => onActive(box),
  })

  return (
    <div className="list count-rows" {...marks({ steps: 'count' })}>
      <div className="rows">
        {form.notes.map(({ note, text }) => {
          const label = noteLabel(note, CURRENCY)
          const count = wholeCountOf(text)
          return (
            <div key={note} className="row">
              <span>{label}</span>
              <span className="counter">
                <StepButton
                  icon="minus"
                  label={t('till.fewer', { note: label })}
                  disabled={busy || !count}
                  onPress={() => onStep(note, -1)}
                />
                <input
                  {...fieldOf(note, text)}
                  aria-label={t('till.noteRow', { note: label })}
                  inputMode="numeric"
                  onChange={event => onType(note, event.target.value.replaceAll(/\D/g, ''))}
                />
                <StepButton
                  icon="plus"
                  label={t('till.more', { note: label })}
                  disabled={busy || count === null}
                  onPress={() => onStep(note, 1)}
                />
              </span>
              <span>{count === null ? '–' : count > 0 && <LocalMoney>{note * count}</LocalMoney>}</span>
            </div>
          )
        })}
        <div className="row">
          <span>{t('till.coins')}</span>
          <span className="counter">
            <span className="help">{CURRENCY.code}</span>
            <input
              {...fieldOf('coins', form.coinsText)}
              aria-label={t('till.coinsLabel')}
              inputMode="decimal"
              onChange={event => onType('coins', event.target.value)}
            />
          </span>
          <span />
        </div>
      </div>
    </div>
  )
}

interface StepButtonProps {
  icon: 'minus' | 'plus'
  label: string
  disabled: boolean
  onPress: () => void
}

/** For fingers: the keyboard has + and −. */
const StepButton = ({ icon, label, disabled, onPress }: StepButtonProps) => (
  <button
    type="button"
    className="count-step"
    aria-label={label}
    tabIndex={-1}
    disabled={disabled}
    onMouseDown={preventDefaultHandler}
    onClick={onPress}
  >
    <Icon name={icon} />
  </button>
)
