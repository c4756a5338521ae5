/**
 * Every key and every click comes into the page here, before any part of the page hears of it:
 * 1. A key held down is one press: it picks and confirms once. What moves about, corrects or writes into a box repeats.
 * 2. A part that is not ready yet holds what is typed. It comes by here again once it is given back, as the press it was.
 * 3. What a scanner types goes nowhere but into a box that takes scans.
 * 4. Who presses Enter, Space or a function key again has read nothing new within 400 ms of the press before, nor of when
 *    the focus came to where it is. The key then does the same as before, or nothing; a function key nothing, so soon after
 *    itself. Any other key counts at once.
 * 5. `data-steps` names steps that people know by heart. Enter, or a function key, means the same wherever the same name
 *    stands. On the way from such steps to others only the time since the press before matters, however late they were shown.
 * 6. A function key that an open dialog doesn't know was for what stood there before, and so is the number typed after it.
 * 7. A double click presses nothing that has changed since its first click. Nor does a click in the same place, soon after,
 *    press a button that says something else by now, unless a key was pressed in between.
 */
import { counts, isSame, type Meaning, newPress, type Press, type Said, typedSince } from './presses.ts'
import { pressOf } from './replay.ts'
import { refuseScan } from './scans.ts'
import { isWritten, takesTyping } from './text-fields.ts'
import { topmostDialog } from './use-window-keys.ts'

/** Answers whether it took the key. */
type KeyHolder = (event: KeyboardEvent) => boolean

const holders = new Set<KeyHolder>()

export const addKeyHolder = (holder: KeyHolder): (() => void) => {
  holders.add(holder)
  return () => holders.delete(holder)
}

const stop = (event: Event): void => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const saidBy = (place: Element | null | undefined): Said => [
  place,
  place instanceof HTMLButtonElement && place.textContent,
  place?.ariaLabel,
  place?.ariaPressed,
]

const repeats = (event: KeyboardEvent): boolean =>
  /^(Arrow\w+|Page\w+|Tab|Backspace|Delete)$/.test(event.key) || (isWritten(event) && takesTyping(event.target))

const confirms = (event: KeyboardEvent): boolean =>
  /^(Enter|F\d+)$/.test(event.key) || (event.key === ' ' && !takesTyping(event.target))

const meaningOf = ({ key }: KeyboardEvent): Meaning => {
  const dialog = topmostDialog()
  const focused = document.activeElement
  const place = focused === document.body ? dialog : focused
  const steps = key !== ' ' && place?.closest<HTMLElement>('[data-steps]')?.dataset.steps
  return steps || [dialog, ...saidBy(focused)]
}

/** When the focus came to where it is. */
let focusedAt = 0

/** Who takes longer from one digit to the next has seen that the number goes nowhere, and types it anew. */
const DIGIT_MS = 1000

/** The function key that was pressed last in a dialog, and when the number after it was typed as far as it is. */
let unheard: { event: KeyboardEvent; until: number } | null = null

const isForCovered = (event: KeyboardEvent, { key, at }: Press): boolean => {
  const goesOn = unheard !== null && !unheard.event.defaultPrevented && at < unheard.until
  const isFor = goesOn && /^([\d.,]|Enter)$/.test(key)
  if (/^F\d+$/.test(key)) unheard = topmostDialog() && { event, until: Number.POSITIVE_INFINITY }
  else if (unheard && isFor && key !== 'Enter') unheard.until = at + DIGIT_MS
  else unheard = null
  return isFor
}

/** Answers whether the key goes no further. */
const stopsHere = (event: KeyboardEvent): boolean => {
  const waits = () => [...holders].some(holds => holds(event))
  if (event.repeat) return !repeats(event) || waits()
  const press = pressOf(event)
  if (waits() || refuseScan(event, press.at)) return true
  return (confirms(event) && !counts(press, meaningOf(event), focusedAt)) || isForCovered(event, press)
}

const admitKey = (event: KeyboardEvent): void => {
  if (stopsHere(event)) stop(event)
}

/** Who clicks again without having moved the mouse has not looked for another button. */
const SAME_PLACE = { px: 3, ms: 1000 }
/** A finger never falls on the same point again. But it soon finds what has come up near it, such as the keys for a PIN. */
const SAME_PLACE_BY_FINGER = { px: 20, ms: 500 }

const saidAt = (x: number, y: number): Said => saidBy(document.elementFromPoint(x, y)?.closest('button, dialog'))

/** The click that counted last, and what had the focus as it fell. */
let clicked = { at: 0, x: 0, y: 0, said: [] as Said, focused: null as Element | null }

const admitClick = (event: PointerEvent): void => {
  const { detail, clientX: x, clientY: y, timeStamp: at } = event
  // A key has pressed the button.
  if (detail === 0) return
  const { px, ms } = event.pointerType === 'touch' ? SAME_PLACE_BY_FINGER : SAME_PLACE
  const stays = Math.hypot(x - clicked.x, y - clicked.y) < px && at <= clicked.at + ms && !typedSince(clicked.at)
  // On a touch screen, a quick tap on the next button is a second click too.
  const said = saidAt(clicked.x, clicked.y)
  const changed = detail > 1 ? !isSame(said, clicked.said) : stays && said[1] !== clicked.said[1]
  if (changed) stop(event)
  else {
    clicked = { at, x, y, said: saidAt(x, y), focused: detail > 1 ? clicked.focused : document.activeElement }
    newPress('click', at)
  }
}

/** Where the first click has led the focus, the second leaves it: somebody types there already. */
const leaveFocus = (event: MouseEvent): void => {
  if (event.detail > 1 && document.activeElement !== clicked.focused) event.preventDefault()
}

/** Before anything is drawn: of all who listen, the first one hears a press first. */
export const openDoor = (): void => {
  window.addEventListener('keydown', admitKey, true)
  window.addEventListener('mousedown', leaveFocus, true)
  window.addEventListener('click', admitClick, true)
  window.addEventListener('focusin', event => {
    focusedAt = event.timeStamp
  })
}
