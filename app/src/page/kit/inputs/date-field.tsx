import { type ComponentProps, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { type DayBounds, dayFromTyped, dayWarning, isWithin, typedDayOf, typedFromDay } from '../formats/typed-days.ts'
import './date-field.css'

interface DateFieldProps
  extends Omit<ComponentProps<'input'>, 'ref' | 'value' | 'onChange' | 'onBlur' | keyof DayBounds>,
    DayBounds {
  /** A calendar day, or an empty text. */
  value: string
  /** Hears the day, or an empty text for as long as what was typed is none that can be taken. */
  onChange: (day: string) => void
}

/**
 * A day, typed in digits alone: its box, and what is wrong with it once the person has left the box. Whoever shows that
 * gives it the id `warningId`.
 */
export const useDateField = ({
  value,
  onChange,
  min = '',
  max = '',
  'aria-invalid': refused = false,
  'aria-describedby': describedBy = '',
  ...rest
}: DateFieldProps) => {
  const warningId = useId()
  const [typed, setTyped] = useState({ text: typedFromDay(value), day: value })
  const [left, setLeft] = useState(false)
  const text = typed.day === value ? typed.text : typedFromDay(value)
  const wrong = dayWarning(text, { min, max })

  const take = (typing: string) => {
    const shown = typedDayOf(typing)
    const day = dayFromTyped(shown)
    const taken = isWithin(day, { min, max }) ? day : ''
    setTyped({ text: shown, day: taken })
    setLeft(false)
    onChange(taken)
  }

  // The box is invalid by this text: a form that sends, and a list that is saved, must not take half a day for none.
  const unread = text !== '' && value === '' ? (wrong ?? t('date.doesNotExist')) : ''
  const box: ComponentProps<'input'> = {
    inputMode: 'numeric',
    maxLength: 10,
    autoComplete: 'off',
    spellCheck: false,
    placeholder: t('date.placeholder'),
    ...rest,
    ref: input => input?.setCustomValidity(unread),
    value: text,
    'aria-invalid': refused || wrong !== null,
    'aria-describedby': `${warningId} ${describedBy}`,
    onChange: event => take(event.target.value),
    onBlur: () => setLeft(true),
  }
  return { box, warning: left || refused ? wrong : null, warningId }
}

export const DateField = (props: DateFieldProps) => {
  const { box, warning, warningId } = useDateField(props)
  return (
    <span className="date-field">
      <input className="field" {...box} />
      <span className="date-warning" id={warningId} role="status">
        {warning}
      </span>
    </span>
  )
}
