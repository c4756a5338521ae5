import { type KeyboardEvent as FieldKeyEvent, type RefObject, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { isTextField } from '../keys/text-fields.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { Icon } from './icon.tsx'
import { KeypadKey } from './keypad-key.tsx'
import { ErrorLine } from './notice.tsx'
import { PIN_MAX_DIGITS, PIN_MIN_DIGITS, pinDigits, pinWithKey } from './pin.ts'
import './pin-pad.css'

const KEYPAD_ROWS = [
  ['1', '2', '3'],
  ['4', '5', '6'],
  ['7', '8', '9'],
]

interface PinPadProps {
  id: string
  label: string
  value: string
  onChange: (pin: string) => void
  onSubmit: () => void
  onCancel: () => void
  submitLabel: string
  /** For a `submitLabel` that is too long for a key: the button takes the whole width. */
  wideSubmit?: boolean
  busy?: boolean
  error: string | null
  hint: string
  /** Takes digits typed anywhere on the screen. */
  listen?: boolean
  inputRef?: RefObject<HTMLInputElement | null>
}

export const PinPad = ({
  id,
  label,
  value,
  onChange,
  onSubmit,
  onCancel,
  submitLabel,
  wideSubmit = false,
  busy = false,
  error,
  hint,
  listen = true,
  inputRef,
}: PinPadProps) => {
  const ownRef = useRef<HTMLInputElement>(null)
  const field = inputRef ?? ownRef
  const ready = value.length >= PIN_MIN_DIGITS && !busy
  const errorId = `${id}-error`

  const submit = () => {
    if (ready) onSubmit()
  }

  const press = (key: string) => {
    field.current?.focus()
    if (!busy) onChange(pinWithKey(value, key))
  }

  const onFieldKey = (event: FieldKeyEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    event.preventDefault()
    if (event.key === 'Enter') submit()
    else onCancel()
  }

  useWindowKeys(
    event => {
      const elsewhere = isTextField(event.target) || event.target instanceof HTMLSelectElement
      if (elsewhere || event.ctrlKey || event.altKey || event.metaKey) return
      if (event.key === 'Escape') onCancel()
      else if (event.key === 'Enter' && !(event.target instanceof HTMLButtonElement)) submit()
      else if (event.key === 'Backspace' || /^\d$/.test(event.key)) press(event.key)
      else return
      event.preventDefault()
    },
    { active: listen },
  )

  const dots = Math.min(Math.max(PIN_MIN_DIGITS, value.length + 1), PIN_MAX_DIGITS)
  const dotClass = (place: number) => {
    if (place < value.length) return 'pin-dot pin-dot-filled'
    return place === value.length ? 'pin-dot pin-dot-next' : 'pin-dot'
  }

  return (
    <div className="pin-pad">
      <label htmlFor={id}>{label}</label>
      <div className="pin-entry">
        <input
          ref={field}
          id={id}
          type="password"
          inputMode="numeric"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: whoever picked a name types the PIN next
          autoFocus
          value={value}
          readOnly={busy}
          aria-invalid={error !== null}
          aria-describedby={error === null ? undefined : errorId}
          onChange={event => onChange(pinDigits(event.target.value))}
          onKeyDown={onFieldKey}
        />
        <span className="pin-dots" aria-hidden="true">
          {Array.from({ length: dots }, (_, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a dot is its place
            <i key={place} className={dotClass(place)} />
          ))}
        </span>
      </div>
      <ErrorLine id={errorId}>{error}</ErrorLine>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="keypad" role="group" aria-label={t('pin.keypad')}>
        {KEYPAD_ROWS.flat().map(digit => (
          <KeypadKey key={digit} label={digit} disabled={busy} onPress={() => press(digit)} />
        ))}
        <KeypadKey label={t('pin.delete')} quiet disabled={busy || value === ''} onPress={() => press('Backspace')}>
          <Icon name="deleteLeft" size={24} />
        </KeypadKey>
        <KeypadKey label="0" disabled={busy} onPress={() => press('0')} />
        <KeypadKey label={submitLabel} submit wide={wideSubmit} disabled={!ready} onPress={submit}>
          <Icon name="check" size={22} />
          {/* A receipt number stays in one piece. */}
          <span>{submitLabel.replaceAll('-', '\u2011')}</span>
        </KeypadKey>
      </div>
      <p className="key-hint">
        <Icon name="keyboard" />
        {hint}
      </p>
    </div>
  )
}
