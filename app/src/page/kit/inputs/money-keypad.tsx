import type { RefObject } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { CURRENCY } from '../formats/country.ts'
import { isTextField } from '../keys/text-fields.ts'
import { useWindowKeys } from '../keys/use-window-keys.ts'
import { Icon } from './icon.tsx'
import { keypadEdit } from './keypad-edit.ts'
import { KeypadKey } from './keypad-key.tsx'

interface MoneyKeypadProps {
  /** The amount's box. It gets the focus, and the key with it, when an amount is typed elsewhere on the screen. */
  field: RefObject<HTMLInputElement | null>
  /** What the box has in it. */
  text: string
  onText: (text: string) => void
  /** Whole cedis only: the key of the point is disabled. */
  whole?: boolean
  disabled?: boolean
}

export const MoneyKeypad = ({ field, text, onText, whole = false, disabled = false }: MoneyKeypadProps) => {
  /** Replaces a selected text, as typing does. */
  const press = (key: string) => {
    const { selectionStart = 0, selectionEnd = 0 } = field.current ?? {}
    const isSelected = selectionStart === 0 && selectionEnd === text.length
    // "1" in place of a selected "1" changes nothing in the box: it would stay selected, and the next digit replace it.
    field.current?.setSelectionRange(text.length, text.length)
    onText(keypadEdit(isSelected ? '' : text, key, CURRENCY, whole))
  }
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
        <KeypadKey key={digit} label={digit} disabled={disabled} onPress={() => press(digit)} />
      ))}
      <KeypadKey label={t('till.point')} quiet disabled={disabled || whole} onPress={() => press('.')}>
        .
      </KeypadKey>
      <KeypadKey label="0" disabled={disabled} onPress={() => press('0')} />
      <KeypadKey label={t('till.delete')} quiet disabled={disabled} onPress={() => press('Backspace')}>
        <Icon name="deleteLeft" size={24} />
      </KeypadKey>
    </div>
  )
}
