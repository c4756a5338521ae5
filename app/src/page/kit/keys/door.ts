/**
 * Every key and every click comes into the page here, before any other part of the page hears it: a press does what it
 * meant when it was made, or nothing.
 *
 * The rules are asked in the order in which they stand here, and the first that answers "yes" keeps the press out. A rule is
 * one function in `rules/`, with its reason above it; its cases are in `door.test.ts`. What it can't know of a screen, the
 * screen says by one of the `marks.ts`.
 *
 * A press that waits is not lost: `useKeyHold` keeps it, and gives it back by `replay.ts`. Then it comes in here again.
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
  waits, // first: the other rules go by what the screen shows when the key comes again
  isRefusedScan, // the Enter of a scan, in a box that takes none
  isForScreenBelow, // typed on by heart, when nobody has seen yet that a dialog came up
  followsDropped, // the Enter behind what went nowhere
  takesUnreadOffer, // Enter, before anybody can have read what it would add
  repeatsUnread, // pressed again, when it would do something else than before
]

/** A key that is held down comes again and again. */
const KEY_HELD_DOWN: Rule<KeyboardEvent>[] = [isPressedAlready, waits]

/** What a key presses or writes: asked at `keypress`, which comes only if no part of the page took the key itself. */
const KEY_EFFECT: Rule<KeyboardEvent>[] = [
  hasChangedDialog, // the key has opened or closed one, and is not for what is there now
  goesToSearch, // text, when no box has the focus
]

const CLICK: Rule<PointerEvent>[] = [
  isSecondClick, // when what was clicked first has changed
  isForMovedRow, // another row stood there when the person aimed
  waits, // last: a click that comes again has no place on the screen, which the other rules go by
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
