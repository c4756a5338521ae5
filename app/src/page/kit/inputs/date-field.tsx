import { type ComponentProps, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import {
  type DayBounds,
  dayFromTyped,
  dayWarning,
  isWithin,
  lastDayFromTyped,
  typedDayOf,
  typedFromDay,
} from '../formats/typed-days.ts'
import './date-field.css'

interface DateFieldProps
  extends Omit<ComponentProps<'input'>, 'ref' | 'value' | 'onChange' | 'onBlur' | keyof DayBounds>,
    DayBounds {
  /** A day as "2026-10-05", or an empty text. */
  value: string
  /** Gets the day, or an empty text while the box holds no complete and allowed day. */
  onChange: (day: string) => void
  /** Takes a month and its year too, as packs print them. They stand for the month's last day. */
  orMonth?: boolean
}

/**
 * For the box of a day, typed in digits alone: its props, and a `warning` once the person has left a box with a wrong day.
 * The element that shows the warning has the id `warningId`.
 */
export const useDateField = ({
  value,
  onChange,
  min = '',
  max = '',
  orMonth = false,
  'aria-invalid': refused = false,
  'aria-describedby': describedBy = '',
  ...rest
}: DateFieldProps) => {
  const warningId = useId()
  const [typed, setTyped] = useState({ text: typedFromDay(value), day: value })
  const [left, setLeft] = useState(false)
  const text = typed.day === value ? typed.text : typedFromDay(value)
  const wrong = dayWarning(text, { min, max })
  const unfinished =
    text !== '' && wrong === null && value === '' ? t(orMonth ? 'date.unfinishedOrMonth' : 'date.unfinished') : null

  const take = (typing: string) => {
    const shown = typedDayOf(typing)
    const day = dayFromTyped(shown) || (orMonth ? lastDayFromTyped(shown) : '')
    const taken = isWithin(day, { min, max }) ? day : ''
    setTyped({ text: shown, day: taken })
    setLeft(false)
    onChange(taken)
  }

  // Marks the box as invalid: a form must not send half a day as if the box were empty, nor a list be saved by it.
  const unread = value === '' ? (wrong ?? unfinished ?? '') : ''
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
    onChange: ({ target, nativeEvent }) => {
      const shown = typedDayOf(target.value)
      take(target.value)
      if (shown === target.value) return
      // The browser would put the caret at the end, and the digit that corrects another would be written there.
      const before = typedDayOf(target.value.slice(0, target.selectionStart ?? undefined)).length
      const goesBack = nativeEvent instanceof InputEvent && nativeEvent.inputType === 'deleteContentBackward'
      const caret = shown[before] === '/' && !goesBack ? before + 1 : before
      target.value = shown
      target.setSelectionRange(caret, caret)
    },
    onBlur: () => {
      // In place of a month it now says which day that stands for.
      if (value !== '') setTyped({ text: typedFromDay(value), day: value })
      setLeft(true)
    },
  }
  return { box, warning: left || refused ? (wrong ?? unfinished) : null, warningId }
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
