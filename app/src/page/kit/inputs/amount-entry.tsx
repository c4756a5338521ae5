import { type ReactNode, type RefObject, useId, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { CURRENCY } from '../formats/country.ts'
import { keypadEdit } from './keypad-edit.ts'
import { MoneyKeypad } from './money-keypad.tsx'

interface AmountEntryProps {
  label: string
  /** As it is typed: `parseMoney` reads it. */
  value: string
  onChange: (text: string) => void
  invalid: boolean
  placeholder?: string
  /** The amount is on its way: it can't be changed any more. */
  busy?: boolean
  autoFocus?: boolean
  /** For who puts the focus into the box. */
  box?: RefObject<HTMLInputElement | null>
  /** Between the box and the number keys. */
  children?: ReactNode
}

/** An amount, typed wherever the focus is or pressed on the number keys. */
export const AmountEntry = ({
  label,
  value,
  onChange,
  invalid,
  placeholder = t('till.amountPlaceholder'),
  busy = false,
  autoFocus,
  box,
  children,
}: AmountEntryProps) => {
  const id = useId()
  const ownBox = useRef<HTMLInputElement>(null)
  const field = box ?? ownBox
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
            // biome-ignore lint/a11y/noAutofocus: where it is asked for, it is all that the screen is there for
            autoFocus={autoFocus}
            placeholder={placeholder}
            readOnly={busy}
            aria-invalid={invalid}
            value={value}
            onChange={event => onChange(event.target.value)}
          />
        </div>
      </div>
      {children}
      <MoneyKeypad
        field={field}
        disabled={busy}
        onKey={key => {
          onChange(keypadEdit(value, key, CURRENCY))
          field.current?.focus()
        }}
      />
    </>
  )
}
