import { type ReactNode, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { marks } from '../keys/marks.ts'
import { AmountField } from './field.tsx'
import { MoneyKeypad } from './money-keypad.tsx'

interface AmountEntryProps {
  label: string
  name?: string
  /** The text in the box; `typedAmount` reads it. */
  value: string
  onChange: (text: string) => void
  invalid: boolean
  placeholder?: string
  /** Left empty, the amount is that of the placeholder. */
  assumes?: boolean
  /** While the amount is being sent. */
  readOnly?: boolean
  autoFocus?: boolean
  /** Stands between the box and the number keys. */
  children?: ReactNode
}

/** The one amount of a screen: typed wherever the focus is, or pressed on the number keys. */
export const AmountEntry = ({
  children,
  placeholder = t('number.amountPlaceholder'),
  assumes = false,
  ...props
}: AmountEntryProps) => {
  const { value, onChange, readOnly } = props
  const field = useRef<HTMLInputElement>(null)
  return (
    <>
      <AmountField
        ref={field}
        large
        placeholder={placeholder}
        {...marks({ assumes: assumes && value === '' })}
        {...props}
      />
      {children}
      <MoneyKeypad
        field={field}
        disabled={readOnly}
        text={value}
        onText={text => {
          onChange(text)
          field.current?.focus()
        }}
      />
    </>
  )
}
