import { useId, useRef } from 'react'
import { t } from '../../shared/texts/index.ts'
import { CURRENCY } from '../formats/country.ts'
import { keypadEdit } from './keypad-edit.ts'
import { MoneyKeypad, useKeypadFocus } from './money-keypad.tsx'

interface AmountEntryProps {
  label: string
  /** As it is typed: `parseMoney` reads it. */
  value: string
  onChange: (text: string) => void
  invalid: boolean
}

/** An amount, typed wherever the focus is or pressed on the number keys. */
export const AmountEntry = ({ label, value, onChange, invalid }: AmountEntryProps) => {
  const id = useId()
  const field = useRef<HTMLInputElement>(null)
  useKeypadFocus(field, true)
  return (
    <>
      <div className="labelled">
        <label htmlFor={id}>{label}</label>
        <div className="amount">
          {CURRENCY.code}
          <input
            ref={field}
            id={id}
            inputMode="decimal"
            autoComplete="off"
            placeholder={t('till.amountPlaceholder')}
            aria-invalid={invalid}
            value={value}
            onChange={event => onChange(event.target.value)}
          />
        </div>
      </div>
      <MoneyKeypad onKey={key => onChange(keypadEdit(value, key, CURRENCY))} />
    </>
  )
}
