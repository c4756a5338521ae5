import { marked, markOf } from '../marks.ts'
import { otherPressedSince, pressOf, READ_MS } from '../presses.ts'

const ROW = 'li, tr, .row, .match, [role="option"]'
const APPEARS = `${marked('offer')}, ${marked('covers')}`

/** When a row got its place, or what `APPEARS` names came up. */
const movedAt = new WeakMap<Node, number>()
let lastMovedAt = Number.NEGATIVE_INFINITY

const note = (changes: readonly MutationRecord[]): void => {
  const now = performance.now()
  const shorter = new Set(changes.flatMap(({ target, removedNodes }) => (removedNodes.length > 0 ? target : [])))
  for (const { target, nextSibling, addedNodes } of changes) {
    for (const node of addedNodes) {
      if (!(node instanceof Element)) continue
      for (const one of [node, ...node.querySelectorAll(APPEARS)]) if (one.matches(APPEARS)) movedAt.set(one, now)
    }
    if (!(target instanceof Element && target.lastElementChild?.matches(ROW))) continue
    // A row that comes at the end stands where none stood, unless others have gone. Those before a change stay in place.
    const takesPlace = nextSibling !== null || shorter.has(target)
    let row = (takesPlace && addedNodes[0]) || nextSibling
    for (; row?.parentNode === target && movedAt.get(row) !== now; row = row.nextSibling) {
      movedAt.set(row, now)
      lastMovedAt = now
    }
  }
}

/** Notes what the page has changed until now. Otherwise it is noted only once the code that runs now has ended. */
let catchUp = () => {}

const hitsMovedRow = ({ target, timeStamp: at, detail }: UIEvent): boolean => {
  const button = target instanceof Element ? target.closest('button, [role="option"]') : null
  if (!button || button.matches(marked('row'))) return false
  catchUp()
  const row = button.closest(ROW)
  // The row has moved, or its whole list has just come up (`covers`).
  const places = [row, row?.parentNode].map(place => (place && movedAt.get(place)) ?? Number.NEGATIVE_INFINITY)
  const moved = markOf(button, 'decidesRows') === undefined ? Math.max(...places) : lastMovedAt
  // By keyboard, a person who has pressed another key since then knows where the focus is.
  const knows = detail === 0 && (button.matches(marked('movesRow')) || otherPressedSince(moved))
  return at < moved + READ_MS && !knows
}

/**
 * Whether the mouse went down on a row that had just moved. The press itself may move rows, as when the box that it leaves shows
 * a warning: such a click is meant. So is one that was held down until the row could be read.
 */
let pressedMovedRow = false

/** A press on a row does nothing just after that row has moved, unless it only picks the row: it was aimed at another one. */
export const isForMovedRow = (event: PointerEvent): boolean =>
  (event.detail === 0 || pressedMovedRow) && hitsMovedRow(event)

/**
 * Enter adds nothing new before a person can have read what (`offer`). Where a choice of a list is marked, it picks that one,
 * whatever is offered beside it.
 */
export const takesUnreadOffer = (event: KeyboardEvent): boolean => {
  if (event.key !== 'Enter' || document.activeElement?.hasAttribute('aria-activedescendant')) return false
  catchUp()
  const offer = document.querySelector(marked('offer'))
  return offer !== null && pressOf(event).at < (movedAt.get(offer) ?? 0) + READ_MS
}

export const watchRows = (): void => {
  const observer = new MutationObserver(note)
  observer.observe(document, { childList: true, subtree: true })
  catchUp = () => note(observer.takeRecords())
  const notePressed = (event: MouseEvent) => {
    pressedMovedRow = hitsMovedRow(event)
  }
  window.addEventListener('mousedown', notePressed, true)
}
