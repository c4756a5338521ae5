import { otherPressedSince, pressOf } from '../presses.ts'
import { isSame, type Said, saidBy } from './said-by.ts'

/** A person who clicks again without moving the mouse has not looked for another button. */
const SAME_PLACE = { px: 3, ms: 1000 }
/** A finger never taps the same point twice. But it soon goes on to a button nearby, such as the next digit of a PIN. */
const SAME_PLACE_BY_FINGER = { px: 20, ms: 500 }

/** The last click that counted, and the element that had the focus then. */
let clicked = { at: 0, x: 0, y: 0, said: [] as Said, focused: null as Element | null }

const saidAt = (x: number, y: number): Said => saidBy(document.elementFromPoint(x, y)?.closest('button, dialog'))

/**
 * The second click of a double click, or a third, presses nothing that has changed since the first. Nor does a click soon after
 * one on a button, in the same place, press a button with another text, unless a key was pressed in between.
 */
export const isSecondClick = (event: PointerEvent): boolean => {
  const { detail, clientX: x, clientY: y, pointerType } = event
  if (detail === 0) return false // a key has pressed the button
  const { at } = pressOf(event)
  const { px, ms } = pointerType === 'touch' ? SAME_PLACE_BY_FINGER : SAME_PLACE
  const stays = Math.hypot(x - clicked.x, y - clicked.y) < px && at <= clicked.at + ms && !otherPressedSince(clicked.at)
  // On a touch screen, a quick tap on the next button is a second click too.
  const said = saidAt(clicked.x, clicked.y)
  const pressedButton = clicked.said[0] instanceof HTMLButtonElement
  const changed = detail > 1 ? !isSame(said, clicked.said) : stays && pressedButton && said[1] !== clicked.said[1]
  if (!changed) clicked = { at, x, y, said: saidAt(x, y), focused: document.activeElement }
  return changed
}

/** The first click may have led the focus to a box. The second must not take it away: the person types there already. */
export const keepFocusOfFirstClick = (event: MouseEvent): void => {
  if (event.detail > 1 && document.activeElement !== clicked.focused) event.preventDefault()
}
