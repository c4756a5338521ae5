import { otherPressedSince, pressOf } from '../presses.ts'
import { isSame, type Said, saidBy } from './said-by.ts'

/** A person who clicks again without moving the mouse has not looked for another button. */
const SAME_PLACE = { px: 3, ms: 1000 }
/** A finger never taps the same point twice. But it soon goes on to a button nearby, such as the next digit of a PIN. */
const SAME_PLACE_BY_FINGER = { px: 20, ms: 500 }

/** The last click that counted, and the element that had the focus then. */
let clicked = { at: 0, x: 0, y: 0, said: { text: '' } as Said, focused: null as Element | null }

const saidAt = (x: number, y: number): Said => saidBy(document.elementFromPoint(x, y)?.closest('button, dialog'))

/** Whether it comes soon after the last click, in the same place, and no key was pressed in between. */
const staysInPlace = ({ clientX: x, clientY: y, pointerType }: PointerEvent, at: number): boolean => {
  const { px, ms } = pointerType === 'touch' ? SAME_PLACE_BY_FINGER : SAME_PLACE
  return Math.hypot(x - clicked.x, y - clicked.y) < px && at <= clicked.at + ms && !otherPressedSince(clicked.at)
}

/**
 * The second click of a double click, or a third, presses nothing that has changed since the first. Nor does a click that
 * stays in the place of one on a button press a button with another text.
 */
export const isSecondClick = (event: PointerEvent): boolean => {
  // The browser counts the clicks of a double click.
  const { detail: count, clientX: x, clientY: y } = event
  if (count === 0) return false // a key has pressed the button
  const { at } = pressOf(event)
  // What counts is the place of the first click: on a touch screen, a quick tap on the next button is a second click too.
  const said = saidAt(clicked.x, clicked.y)
  const hasOtherText = clicked.said.place instanceof HTMLButtonElement && said.text !== clicked.said.text
  const changed = count > 1 ? !isSame(said, clicked.said) : hasOtherText && staysInPlace(event, at)
  if (!changed) clicked = { at, x, y, said: saidAt(x, y), focused: document.activeElement }
  return changed
}

/** The first click may have led the focus to a box. The second must not take it away: the person types there already. */
export const keepFocusOfFirstClick = (event: MouseEvent): void => {
  if (event.detail > 1 && document.activeElement !== clicked.focused) event.preventDefault()
}
