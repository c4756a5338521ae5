import { type KeyboardEvent, useId, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { preventDefaultHandler } from '../../kit/inputs/focus.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { intoSight } from '../../kit/inputs/into-sight.ts'
import { cycleIndex } from '../../kit/keys/cycle-index.ts'
import { useHoldUntilReady, useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { wordSuggestions } from './word-suggestions.ts'
import '../../kit/inputs/choice-picker.css'

interface WordPickerProps {
  label: string
  /** Undefined while they are being read: Enter and the arrows wait for them. */
  words: readonly string[] | undefined
  placeholder: string
  /** The field may stay empty. */
  optional?: boolean
  /** The list opens over the box. */
  above?: boolean
  problem?: string | false | null
  name: string
  value: string
  onChange: (word: string) => void
  readOnly: boolean
  invalid: boolean
}

/**
 * A field for a word, as a pack or a unit: chosen from those in use, or added to them. A word that was typed but not chosen
 * doesn't count. Where the form would go on without it, the word stays, and the form is refused until it is chosen.
 */
export const WordPicker = ({ label, words, placeholder, optional, above, problem, ...box }: WordPickerProps) => {
  const id = useId()
  /** Null while nothing is being typed. */
  const [typed, setTyped] = useState<string | null>(null)
  const [open, setOpen] = useState(false)
  /** The place of the marked word. Null until something is typed or an arrow pressed: until then, Enter is for the form. */
  const [marked, mark] = useState<number | null>(null)
  const waitsForWords = useHoldUntilReady(useKeyHold({ escapeGoesThrough: true }), words !== undefined)
  const options = wordSuggestions(words ?? [], typed ?? '')
  const unchosen = typed?.trim() ?? ''
  const shown = open && words !== undefined && options.length > 0

  const close = () => {
    setOpen(false)
    setTyped(null)
    mark(null)
  }

  const choose = (word: string) => {
    close()
    box.onChange(word)
  }

  const type = (text: string) => {
    setTyped(text)
    setOpen(true)
    mark(0)
    if (optional && text === '') box.onChange('')
  }

  /** Answers whether the key was one for this box; the others go on to the form. */
  const takes = ({ key }: KeyboardEvent): boolean => {
    if (box.readOnly) return false
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      if (waitsForWords(key)) return true
      setOpen(true)
      mark(marked === null ? 0 : cycleIndex(marked, options.length, key === 'ArrowDown'))
      return true
    }
    if (key === 'Escape' && open) {
      close()
      return true
    }
    if (key !== 'Enter' || !open || marked === null) return false
    if (waitsForWords(key)) return true
    const option = options[marked]
    if (option) choose(option.word)
    return option !== undefined
  }

  return (
    <div className="labelled">
      <label htmlFor={id}>
        {label} {optional && <span className="help">{t('addLocal.optional')}</span>}
      </label>
      <div className={`choice-picker${above ? ' choice-picker-above' : ''}`}>
        <input
          ref={input => input?.setCustomValidity(unchosen && t('search.notPicked', { text: unchosen }))}
          id={id}
          className="field"
          name={box.name}
          role="combobox"
          aria-expanded={shown}
          aria-controls={`${id}-list`}
          aria-activedescendant={shown && marked !== null ? `${id}-${marked}` : undefined}
          aria-invalid={box.invalid}
          aria-describedby={problem ? `${id}-help` : undefined}
          autoComplete="off"
          spellCheck={false}
          placeholder={placeholder}
          readOnly={box.readOnly}
          value={typed ?? box.value}
          onFocus={() => setOpen(true)}
          onBlur={() => (optional && unchosen ? setOpen(false) : close())}
          onChange={event => type(event.target.value)}
          onKeyDown={event => {
            if (!takes(event)) return
            event.preventDefault()
            event.stopPropagation()
          }}
        />
        <Icon name="chevronDown" size={16} />
        {shown && (
          <div className="choice-list" ref={intoSight} id={`${id}-list`} role="listbox" aria-label={label}>
            {options.map(({ word, isNew }, place) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the box has the keys
              <div
                key={word}
                ref={place === marked ? intoSight : undefined}
                id={`${id}-${place}`}
                role="option"
                tabIndex={-1}
                aria-selected={place === marked}
                onMouseDown={preventDefaultHandler}
                onClick={() => choose(word)}
              >
                {isNew && <Icon name="plus" size={16} />}
                {isNew ? t('addLocal.wordAdd', { word }) : word}
              </div>
            ))}
          </div>
        )}
      </div>
      {problem && (
        <span className="help help-wrong" role="alert" id={`${id}-help`}>
          {problem}
        </span>
      )}
    </div>
  )
}
