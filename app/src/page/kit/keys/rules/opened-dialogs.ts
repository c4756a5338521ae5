import { markOf } from '../marks.ts'
import { GOES_ON_MS, pressOf, READ_MS } from '../presses.ts'
import { isWritten } from '../text-fields.ts'
import { topmostDialog } from '../use-window-keys.ts'
import { sayDropped } from './dropped.ts'

/** The open dialog when the key that is down now was pressed. */
let pressedIn: Element | null = null

/** A key that opens or closes a dialog presses and writes nothing there. */
export const hasChangedDialog = (): boolean => topmostDialog() !== pressedIn

let entered = {
  /** The dialog that the focus came to last. */
  dialog: null as Element | null,
  /** When it came up. Long ago, once something was typed that is for it. */
  shownAt: Number.NEGATIVE_INFINITY,
  /** What is typed until then belongs to what was typed for the screen below. */
  belowUntil: 0,
}

/**
 * A dialog can come up that nobody has asked for (`unasked`), while people type on by heart. What they type before they can
 * have seen it is for the screen below, and so is what follows without a pause. It is dropped, and the dialog says so.
 *
 * Who looks at the keys sees it later. But a function key means nothing there, nor does an Enter so soon: they pay for the sale
 * below, and the banknote that is typed next would become a price.
 */
export const isForScreenBelow = (event: KeyboardEvent): boolean => {
  const { key, at } = pressOf(event)
  const unasked = markOf(topmostDialog(), 'unasked')
  if (!unasked || !(isWritten(event) || /^(Enter|Tab|F\d+)$/.test(key))) return false
  const isUnseen = isWritten(event)
    ? unasked === 'line' && at <= entered.shownAt + READ_MS
    : at <= entered.shownAt + GOES_ON_MS || /^F\d+$/.test(key)
  if (!isUnseen && at > entered.belowUntil) {
    entered.shownAt = Number.NEGATIVE_INFINITY // the Enter behind it is for the dialog too
    return false
  }
  entered.belowUntil = at + GOES_ON_MS
  sayDropped('typed')
  return true
}

export const watchDialogs = (): void => {
  const notePressed = ({ isTrusted }: KeyboardEvent) => {
    if (isTrusted) pressedIn = topmostDialog()
  }
  window.addEventListener('keydown', notePressed, true)
  window.addEventListener('focusin', ({ timeStamp }) => {
    const dialog = topmostDialog()
    if (dialog !== entered.dialog) entered = { dialog, shownAt: timeStamp, belowUntil: 0 }
  })
}
