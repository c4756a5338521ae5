import { type KeyboardEvent, useId, useState } from 'react'
import { preventDefaultHandler } from '../inputs/focus.ts'
import { Icon } from '../inputs/icon.tsx'
import { intoSight } from '../inputs/into-sight.ts'
import { cycleIndex } from './cycle-index.ts'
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
  /** Of the words that say what is wrong with the choice. */
  problemId?: string
}

/** A field with a list of choices, worked by the keyboard: the first letter of a choice picks it without opening. */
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
  const open = marked !== null

  const choose = (index: number) => {
    const choice = choices[index]
    setMarked(null)
    if (choice) onChange(choice.value)
  }

  /** The next choice that begins with the letter, from the one marked or current on, round the whole list. */
  const beginningWith = (letter: string): number | undefined =>
    choices
      .map((_, step) => ((marked ?? current) + 1 + step) % choices.length)
      .find(index => choices[index]?.label.toLocaleLowerCase().startsWith(letter.toLocaleLowerCase()))

  /** Answers whether the key was one for this field; the others go on to the screen. */
  const takes = (event: KeyboardEvent): boolean => {
    const { key } = event
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      setMarked(open ? cycleIndex(marked, choices.length, key === 'ArrowDown') : Math.max(current, 0))
    } else if (key === ' ') {
      if (open) choose(marked)
      else setMarked(Math.max(current, 0))
    } else if (open && key === 'Enter') {
      choose(marked)
    } else if (open && key === 'Escape') {
      setMarked(null)
    } else if ([...key].length === 1 && !event.ctrlKey && !event.altKey) {
      const found = beginningWith(key)
      if (found === undefined) return false
      if (open) setMarked(found)
      else choose(found)
    } else {
      return false
    }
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
        <div className="choice-list" id={`${id}-list`} role="listbox" aria-label={label}>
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
