import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { cycleIndex } from '../keys/cycle-index.ts'
import { typedAt } from '../keys/presses.ts'
import { NO_NAME_TYPED, nameWith } from '../keys/typed-name.ts'
import { preventDefaultHandler } from './focus.ts'
import { Icon } from './icon.tsx'
import { intoSight } from './into-sight.ts'
import './choice-picker.css'

interface ChoicePickerProps<Value extends string> {
  label: string
  choices: readonly { value: Value; label: string }[]
  value: Value | null
  onChange: (value: Value) => void
  disabled?: boolean
  /** The list opens over the field, for a field that stands low on the screen. */
  above?: boolean
  placeholder?: string
  /** The id of the line that says what is wrong with the choice. */
  problemId?: string
}

/** A field with a list of choices, worked by the keyboard: typing how a choice begins picks it without opening. */
export const ChoicePicker = <Value extends string>({
  label,
  choices,
  value,
  onChange,
  disabled = false,
  above = false,
  placeholder,
  problemId,
}: ChoicePickerProps<Value>) => {
  const id = useId()
  const current = choices.findIndex(choice => choice.value === value)
  const [marked, setMarked] = useState<number | null>(null)
  const typed = useRef(NO_NAME_TYPED)
  const open = marked !== null

  const choose = (index: number) => {
    const choice = choices[index]
    setMarked(null)
    if (choice) onChange(choice.value)
  }

  /**
   * The next choice that begins with the letters typed so far. The same letter again and again goes round all choices that
   * begin with it.
   */
  const choiceTyped = (letter: string, now: number): number | undefined => {
    typed.current = nameWith(typed.current, letter.toLocaleLowerCase(), now)
    const [first = '', ...others] = typed.current.text
    const isOneLetter = others.every(other => other === first)
    const start = isOneLetter ? first : typed.current.text
    const from = isOneLetter ? (marked ?? current) + 1 : Math.max(marked ?? current, 0)
    return choices
      .map((_, step) => (from + step) % choices.length)
      .find(index => choices[index]?.label.toLocaleLowerCase().startsWith(start))
  }

  /** Answers whether the field used the key; other keys go on to the screen. */
  const takes = (event: KeyboardEvent): boolean => {
    const { key } = event
    const isTyped = [...key].length === 1 && !event.ctrlKey && !event.altKey
    const found = isTyped ? choiceTyped(key, typedAt(event.nativeEvent)) : undefined
    if (found !== undefined) {
      if (open) setMarked(found)
      else choose(found)
      return true
    }
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      setMarked(open ? cycleIndex(marked, choices.length, key === 'ArrowDown') : Math.max(current, 0))
    } else if (key === ' ') {
      if (open) choose(marked)
      else setMarked(Math.max(current, 0))
    } else if (open && key === 'Enter') {
      choose(marked)
    } else if (open && key === 'Escape') {
      setMarked(null)
    } else {
      return false
    }
    typed.current = NO_NAME_TYPED
    return true
  }

  return (
    <div className={`choice-picker${above ? ' choice-picker-above' : ''}`}>
      <input
        className="field"
        role="combobox"
        aria-label={label}
        aria-expanded={open}
        aria-controls={`${id}-list`}
        aria-activedescendant={open ? `${id}-${marked}` : undefined}
        aria-invalid={problemId !== undefined}
        aria-describedby={problemId}
        readOnly
        disabled={disabled}
        placeholder={placeholder}
        value={choices[current]?.label ?? ''}
        onClick={() => setMarked(marked ?? Math.max(current, 0))}
        onBlur={() => setMarked(null)}
        onKeyDown={event => {
          if (!takes(event)) return
          event.preventDefault()
          event.stopPropagation()
        }}
      />
      <Icon name="chevronDown" size={16} />
      {open && (
        <div className="choice-list" ref={intoSight} id={`${id}-list`} role="listbox" aria-label={label}>
          {choices.map((choice, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
            <div
              key={choice.value}
              ref={index === marked ? intoSight : undefined}
              id={`${id}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === marked}
              onMouseDown={preventDefaultHandler}
              onClick={() => choose(index)}
            >
              {choice.label}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
