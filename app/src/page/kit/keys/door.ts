/**
 * Every key and every click comes into the page here, before any other part of the page hears it: a press does what it meant when
 * it was made, or nothing.
 *
 * The rules are asked in the order in which they stand here, and the first that answers "yes" ends the press. A rule is one
 * function in `rules/`, with its reason above it; its cases are in `door.test.ts`. What it can't know of a screen, the screen says
 * by one of the `marks.ts`.
 */
import { watchModifierKeys } from './modifier-keys.ts'
import { followsDropped } from './rules/dropped.ts'
import { isPressedAlready } from './rules/held-down.ts'
import { isForMovedRow, takesUnreadOffer, watchRows } from './rules/moved-rows.ts'
import { hasChangedDialog, isForScreenBelow, watchDialogs } from './rules/opened-dialogs.ts'
import { repeatsUnread, watchFocus } from './rules/repeated-keys.ts'
import { isRefusedScan, watchBoxes } from './rules/scans.ts'
import { isSecondClick, keepFocusOfFirstClick } from './rules/second-clicks.ts'
import { goesToSearch } from './rules/text-nowhere.ts'
import { waits } from './rules/waiting-parts.ts'

type Rule<Pressed extends Event> = (event: Pressed) => boolean

const KEY: Rule<KeyboardEvent>[] = [
  waits, // for a part of the screen that isn't ready
  isRefusedScan, // that ended in a box which takes none
  isForScreenBelow, // since nobody has seen the dialog yet
  followsDropped, // with what went nowhere
  takesUnreadOffer, // as to add a product
  repeatsUnread, // and would do something else than before
]

/** A key that is held down comes again and again. */
const KEY_HELD_DOWN: Rule<KeyboardEvent>[] = [isPressedAlready, waits]

/** What a key presses or writes, unless some part of the page took the key itself. */
const KEY_EFFECT: Rule<KeyboardEvent>[] = [hasChangedDialog, goesToSearch]

const CLICK: Rule<PointerEvent>[] = [
  isSecondClick, // on what has changed since the first
  isForMovedRow, // and would hit another one
  waits,
]

const admitBy =
  <Pressed extends Event>(rules: readonly Rule<Pressed>[]) =>
  (event: Pressed): void => {
    if (!rules.some(stops => stops(event))) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

const admitKey = admitBy(KEY)
const admitHeldDown = admitBy(KEY_HELD_DOWN)

/** Called before anything is drawn: the listener that was added first hears a press first. */
export const openDoor = (): void => {
  watchDialogs()
  watchFocus()
  watchBoxes()
  watchRows()
  watchModifierKeys()
  window.addEventListener('keydown', event => (event.repeat ? admitHeldDown : admitKey)(event), true)
  window.addEventListener('keypress', admitBy(KEY_EFFECT), true)
  window.addEventListener('mousedown', keepFocusOfFirstClick, true)
  window.addEventListener('click', admitBy(CLICK), true)
}
