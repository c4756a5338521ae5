import type { ReactNode } from 'react'
import { preventDefaultHandler } from './focus.ts'
import './keypad.css'

interface KeypadKeyProps {
  label: string
  onPress: () => void
  disabled?: boolean
  quiet?: boolean
  submit?: boolean
  /** Takes a row of its own. */
  wide?: boolean
  children?: ReactNode
}

/** One key of a keypad. The keyboard has its own keys, so these are for fingers alone and never take the focus. */
export const KeypadKey = ({ label, onPress, disabled, quiet, submit, wide, children = label }: KeypadKeyProps) => (
  <button
    type="button"
    className={`keypad-key${quiet ? ' keypad-key-quiet' : ''}${submit ? ' keypad-key-submit' : ''}${wide ? ' keypad-key-wide' : ''}`}
    aria-label={label}
    tabIndex={-1}
    disabled={disabled}
    onMouseDown={preventDefaultHandler}
    onClick={onPress}
  >
    {children}
  </button>
)
