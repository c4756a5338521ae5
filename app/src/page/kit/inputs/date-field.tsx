import { type ComponentProps, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type DayBounds, dayFromTyped, dayWarning, isWithin, typedDayOf, typedFromDay } from '../formats/typed-days.ts'
import './date-field.css'

interface DateFieldProps
  extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onBlur' | keyof DayBounds>,
    DayBounds {
  /** A calendar day, or an empty text. */
  value: string
  /** Hears the day, or an empty text for as long as what was typed is none that can be taken. */
  onChange: (day: string) => void
}

/** A day, typed in digits alone. What is wrong with it is said once the person has left the box. */
export const DateField = ({
  value,
  onChange,
  min = '',
  max = '',
  'aria-invalid': refused = false,
  'aria-describedby': describedBy = '',
  ...box
}: DateFieldProps) => {
  const id = useId()
  const [typed, setTyped] = useState({ text: typedFromDay(value), day: value })
  const [left, setLeft] = useState(false)
  const text = typed.day === value ? typed.text : typedFromDay(value)
  const warning = dayWarning(text, { min, max })

  const take = (typing: string) => {
    const shown = typedDayOf(typing)
    const day = dayFromTyped(shown)
    const taken = isWithin(day, { min, max }) ? day : ''
    setTyped({ text: shown, day: taken })
    setLeft(false)
    onChange(taken)
  }

  // A form is told by it that half a day isn't none.
  const unread = text !== '' && value === '' ? t('date.doesNotExist') : ''
  return (
    <span className="date-field" ref={around => around?.querySelector('input')?.setCustomValidity(unread)}>
      <input
        className="field"
        inputMode="numeric"
        maxLength={10}
        autoComplete="off"
        spellCheck={false}
        placeholder={t('date.placeholder')}
        {...box}
        value={text}
        aria-invalid={refused || warning !== null}
        aria-describedby={`${id}-warning ${describedBy}`}
        onChange={event => take(event.target.value)}
        onBlur={() => setLeft(true)}
      />
      <span className="date-warning" id={`${id}-warning`} role="status">
        {(left || refused) && warning}
      </span>
    </span>
  )
}
