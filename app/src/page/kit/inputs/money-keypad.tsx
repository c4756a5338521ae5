import type { RefObject } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { isTextField } from '../keys/text-fields.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { Icon } from './icon.tsx'
import { KeypadKey } from './keypad-key.tsx'

interface MoneyKeypadProps {
  /** The amount's box. It gets the focus, and the key with it, when an amount is typed elsewhere on the screen. */
  field: RefObject<HTMLInputElement | null>
  /** A digit, "." or "Backspace", for `keypadEdit`. */
  onKey: (key: string) => void
  /** Whole cedis only: the key of the point is disabled. */
  whole?: boolean
  disabled?: boolean
}

export const MoneyKeypad = ({ field, onKey, whole = false, disabled = false }: MoneyKeypadProps) => {
  useWindowKeys(
    event => {
      const elsewhere = isTextField(event.target) || event.target instanceof HTMLSelectElement
      if (elsewhere || event.ctrlKey || event.altKey || event.metaKey) return
      if (/^[\d.]$/.test(event.key) || event.key === 'Backspace') field.current?.focus()
    },
    { active: !disabled, first: true },
  )
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
    <div className="keypad" role="group" aria-label={t('till.keypad')}>
      {[...'123456789'].map(digit => (
        <KeypadKey key={digit} label={digit} disabled={disabled} onPress={() => onKey(digit)} />
      ))}
      <KeypadKey label={t('till.point')} quiet disabled={disabled || whole} onPress={() => onKey('.')}>
        .
      </KeypadKey>
      <KeypadKey label="0" disabled={disabled} onPress={() => onKey('0')} />
      <KeypadKey label={t('till.delete')} quiet disabled={disabled} onPress={() => onKey('Backspace')}>
        <Icon name="deleteLeft" size={24} />
      </KeypadKey>
    </div>
  )
}
