/**
 * Every key and every click comes into the page here, before any other part of the page hears it:
 * 1. A key held down is one press: it picks or confirms once. Keys that move about, correct or write into a box repeat.
 * 2. A part of the screen that isn't ready yet holds the keys typed for it (`useKeyHold`). A key that is given back comes by
 *    here again, as the press that it was. Where `withClicksOn` says so, a click waits behind those keys.
 * 3. A scan goes only into a box that takes scans (`scans.ts`).
 * 4. When the same key is pressed again within `READ_MS`, nobody has read the new screen yet. So Enter, Space or a function
 *    key does the same as before, or nothing. The time counts from the press before, and from when the focus moved. A
 *    function key does nothing so soon after itself. Every other key counts at once.
 * 5. `data-steps` names steps that people know by heart. Between places with the same name these keys mean the same. Between
 *    places with different names only the time since the press before counts, not the focus.
 * 6. Text typed where no box has the focus, as on the button that was pressed last, goes into the nearest search. Where there is
 *    none it is dropped, with its Enter. So is what people type on by heart while a dialog comes up that they haven't asked for
 *    (`data-unasked`): it was meant for the screen below. The dialog says so. After that, and after a refused scan, Enter takes no
 *    amount that nobody typed (`data-assumes`), until another key or a button is pressed.
 * 7. The second click of a double click, or a third, presses nothing that has changed since the first, and leaves the focus
 *    alone. Nor does a click soon after one on a button, in the same place, press a button with another text, unless a key was
 *    pressed in between.
 * 8. A key that opens or closes a dialog presses and writes nothing there.
 * 9. A press on a row does nothing just after that row has moved, unless it only picks the row. Nor does Enter just after it
 *    was offered to add something (`moved-rows.ts`).
 */
import { type Dropped, onDropped, sayDropped } from './dropped.ts'
import { watchModifierKeys } from './modifier-keys.ts'
import { hasJustMoved, isJustOffered, watchRows } from './moved-rows.ts'
import { counts, isSame, type Meaning, newPress, type Press, READ_MS, type Said, typedSince } from './presses.ts'
import { isGivenBack, pressOf } from './replay.ts'
import { noteFocus, refuseScan } from './scans.ts'
import { isWritten, takesTyping, typeInSearch } from './text-fields.ts'
import { topmostDialog } from './use-window-keys.ts'

/** Answers whether it holds the press now. */
type PressHolder = (event: KeyboardEvent | PointerEvent) => boolean

const holders = new Set<PressHolder>()

const waits = (event: KeyboardEvent | PointerEvent): boolean => [...holders].some(holds => holds(event))

export const addPressHolder = (holder: PressHolder): (() => void) => {
  holders.add(holder)
  return () => holders.delete(holder)
}

const stop = (event: Event): void => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * A button with an icon alone, such as the cross of a line, is told by its label. Where `data-warns` says what has to be read
 * before it is pressed again, that has changed it too.
 */
const saidBy = (place: Element | null | undefined): Said => [
  place,
  place instanceof HTMLButtonElement && place.textContent,
  place?.ariaLabel,
  place?.ariaPressed,
  place?.closest<HTMLElement>('[data-warns]')?.dataset.warns,
]

const repeats = (event: KeyboardEvent): boolean =>
  /^(Arrow\w+|Page\w+|Tab|Backspace|Delete)$/.test(event.key) || (isWritten(event) && takesTyping(event.target))

const confirms = (event: KeyboardEvent): boolean =>
  /^(Enter|F\d+)$/.test(event.key) || (event.key === ' ' && !takesTyping(event.target))

const meaningNow = (): Meaning => {
  const focused = document.activeElement
  return focused?.closest<HTMLElement>('[data-steps]')?.dataset.steps || saidBy(focused)
}

/** When the focus came to where it is. */
let focusedAt = 0

/** After a longer pause the person has seen that it was dropped, and types it anew. */
const GOES_ON_MS = 1000

/** The dialog that the focus is in, since when somebody can have seen it, and until when what they type is for the screen below. */
let entered = { dialog: null as Element | null, seenAt: 0, belowUntil: 0 }

/** Whether the key goes on with what was typed before the dialog came up. */
const isForBelow = (event: KeyboardEvent, { key, at }: Press): boolean => {
  const unasked = topmostDialog()?.getAttribute('data-unasked')
  if (!unasked || !(isWritten(event) || /^(Enter|Tab|F\d+)$/.test(key))) return false
  const begins = at <= entered.seenAt && (unasked === 'line' || !isWritten(event))
  if (!begins && at > entered.belowUntil) {
    entered.seenAt = 0 // the Enter behind it is for the dialog too
    return false
  }
  entered.belowUntil = at + GOES_ON_MS
  sayDropped('typed')
  return true
}

/** What was dropped last, and when. Null once another key or a click has counted. */
let dropped: { what: Dropped; at: number } | null = null

/** Whether the key belongs to what was dropped before it: more of the text, or the Enter, which many people press twice. */
const followsDropped = (event: KeyboardEvent, { key, at }: Press): boolean => {
  if (!dropped || at > dropped.at + GOES_ON_MS || takesTyping(event.target)) return false
  if (key === 'Enter') {
    dropped = { ...dropped, at }
    return true
  }
  // Outside a dialog nothing says that text was dropped, and what is typed next may still lead to a box.
  const isMore = dropped.what === 'typed' && (topmostDialog() ? isWritten(event) : key === ' ')
  if (isMore) sayDropped('typed')
  return isMore
}

/** Whether Enter would take an amount that nobody typed for what was dropped. */
const assumesAmount = ({ key }: Press): boolean =>
  dropped !== null && key === 'Enter' && Boolean(topmostDialog()?.querySelector('[data-assumes]'))

/** Answers whether the key goes no further. */
const stopsHere = (event: KeyboardEvent): boolean => {
  if (event.repeat) return !repeats(event) || waits(event)
  const press = pressOf(event)
  if (waits(event) || refuseScan(event, press.at)) return true
  if (isForBelow(event, press) || followsDropped(event, press) || assumesAmount(press)) return true
  dropped = null
  if (event.key === 'Enter' && isJustOffered(press.at)) return true
  return confirms(event) && !counts(press, meaningNow(), focusedAt)
}

/** The open dialog when the key that is down now was pressed. */
let pressedIn: Element | null = null

const admitKey = (event: KeyboardEvent): void => {
  if (event.isTrusted) pressedIn = topmostDialog()
  if (stopsHere(event)) stop(event)
}

/** Comes after the key itself, unless some part of the page took that. */
const admitTyping = (event: KeyboardEvent): void => {
  // Rule 8.
  if (topmostDialog() !== pressedIn) event.preventDefault()
  // The browser's own list of choices takes letters by itself.
  else if (!(event.target instanceof HTMLSelectElement)) typeInSearch(event)
}

/** A person who clicks again without moving the mouse has not looked for another button. */
const SAME_PLACE = { px: 3, ms: 1000 }
/** A finger never taps the same point twice. But it soon goes on to a button nearby, such as the next digit of a PIN. */
const SAME_PLACE_BY_FINGER = { px: 20, ms: 500 }

const saidAt = (x: number, y: number): Said => saidBy(document.elementFromPoint(x, y)?.closest('button, dialog'))

/**
 * Whether the button of the mouse went down on a row that had just moved. The press itself may move rows, as when the box that
 * it leaves shows a warning: such a click is meant.
 */
let pressedMovedRow = false

/** The last click that counted, and the element that had the focus then. */
let clicked = { at: 0, x: 0, y: 0, said: [] as Said, focused: null as Element | null }

const admitClick = (event: PointerEvent): void => {
  const { detail, clientX: x, clientY: y, timeStamp: at } = event
  // Without a number of clicks, a key has pressed the button.
  if (detail === 0) {
    if (hasJustMoved(event) || (isGivenBack(event) && waits(event))) stop(event)
    return
  }
  const { px, ms } = event.pointerType === 'touch' ? SAME_PLACE_BY_FINGER : SAME_PLACE
  const stays = Math.hypot(x - clicked.x, y - clicked.y) < px && at <= clicked.at + ms && !typedSince(clicked.at)
  // On a touch screen, a quick tap on the next button is a second click too.
  const said = saidAt(clicked.x, clicked.y)
  const pressedButton = clicked.said[0] instanceof HTMLButtonElement
  const changed = detail > 1 ? !isSame(said, clicked.said) : stays && pressedButton && said[1] !== clicked.said[1]
  if (changed) stop(event)
  else {
    clicked = { at, x, y, said: saidAt(x, y), focused: document.activeElement }
    newPress('click', at)
    dropped = null
    if ((pressedMovedRow && hasJustMoved(event)) || waits(event)) stop(event)
  }
}

const admitMouseDown = (event: MouseEvent): void => {
  pressedMovedRow = hasJustMoved(event)
  // The first click may have led the focus to a box. The second must not take it away: the person types there already.
  if (event.detail > 1 && document.activeElement !== clicked.focused) event.preventDefault()
}

/** Called before anything is drawn: the listener that was added first hears a press first. */
export const openDoor = (): void => {
  window.addEventListener('keydown', admitKey, true)
  window.addEventListener('keypress', admitTyping, true)
  window.addEventListener('mousedown', admitMouseDown, true)
  window.addEventListener('click', admitClick, true)
  window.addEventListener('focusin', event => {
    focusedAt = event.timeStamp
    noteFocus()
    const dialog = topmostDialog()
    if (dialog !== entered.dialog) entered = { dialog, seenAt: focusedAt + READ_MS, belowUntil: 0 }
  })
  onDropped(what => {
    dropped = { what, at: performance.now() }
  })
  watchRows()
  watchModifierKeys()
}
