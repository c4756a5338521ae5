/**
 * Notes when the rows of a list move: a press soon after that was aimed at the row that stood there before. Also notes when
 * an offer appears (`data-offer`), which Enter takes only once a person can have read it.
 */
import { otherPressedSince, READ_MS } from './presses.ts'

const ROW = 'li, tr, .row, .match, [role="option"]'

/** By row, and by what `APPEARS` names. */
const movedAt = new WeakMap<Node, number>()
let lastMovedAt = Number.NEGATIVE_INFINITY

/** An offer, and a list that opens where other things could be pressed. */
const APPEARS = '[data-offer], [data-covers]'

const note = (changes: readonly MutationRecord[]): void => {
  const now = performance.now()
  const shorter = new Set(changes.flatMap(({ target, removedNodes }) => (removedNodes.length > 0 ? target : [])))
  for (const { target, nextSibling, addedNodes } of changes) {
    for (const node of addedNodes) if (node instanceof Element && node.matches(APPEARS)) movedAt.set(node, now)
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

export const watchRows = (): void => {
  const observer = new MutationObserver(note)
  observer.observe(document, { childList: true, subtree: true })
  catchUp = () => note(observer.takeRecords())
}

/** Whether the row around the pressed button has just moved, or, inside `data-decides-rows`, any row. */
export const hasJustMoved = ({ target, timeStamp: at, detail }: UIEvent): boolean => {
  const button = target instanceof Element ? target.closest('button, [role="option"]') : null
  if (!button || button.matches('[data-row]')) return false
  // By keyboard, a button that moves its own row is pressed again to move it on.
  if (detail === 0 && button.matches('[data-moves-row]')) return false
  catchUp()
  const row = button.closest(ROW)
  const ofRow = [row, row?.parentNode].map(place => (place && movedAt.get(place)) ?? Number.NEGATIVE_INFINITY)
  const moved = button.closest('[data-decides-rows]') ? lastMovedAt : Math.max(...ofRow)
  // By keyboard, a person who has pressed another key since the rows moved knows where the focus is.
  return at < moved + READ_MS && !(detail === 0 && otherPressedSince(moved))
}

/** Where a choice of a list is marked, Enter picks that, whatever is offered beside it. */
export const isJustOffered = (typedAt: number): boolean => {
  if (document.activeElement?.hasAttribute('aria-activedescendant')) return false
  catchUp()
  const offer = document.querySelector('[data-offer]')
  return offer !== null && typedAt < (movedAt.get(offer) ?? 0) + READ_MS
}
