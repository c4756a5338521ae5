/** What people press, one after the other: a key that has to wait, and comes again later, is still the press that it was. */

/** Nobody reads a new screen, or sees that a row has moved, in less time. */
export const READ_MS = 400
/** Who makes a longer pause has looked at the screen, and begins anew. */
export const GOES_ON_MS = 1000

export interface Press {
  /** Of a click, "click". */
  key: string
  /** When it was made, on the clock of the page's events. */
  at: number
  /** The press just before this one, if it was the same key. Gone once a rule has compared the two. */
  before?: Press | undefined
  /** The physical key, where Ctrl was held down with it. */
  withCtrl?: string
  /** Of a click that waits: the button, box or choice. */
  clicked?: HTMLElement
}

let last: Press | undefined
/** When something else than now was pressed last: another key, or a click. */
let otherAt = 0

export const newPress = (key: string, at: number): Press => {
  if (last && last.key !== key) otherAt = last.at
  last = { key, at, before: last?.key === key ? last : undefined }
  return last
}

/** Whether something else was pressed between that moment and the press that is being handled. */
export const otherPressedSince = (at: number): boolean => otherAt > at

const presses = new WeakMap<Event, Press>()

export const pressOf = (event: KeyboardEvent | PointerEvent): Press => {
  const press = presses.get(event) ?? newPress(event instanceof KeyboardEvent ? event.key : 'click', event.timeStamp)
  presses.set(event, press)
  if (event instanceof KeyboardEvent && event.ctrlKey) press.withCtrl = event.code
  return press
}

/** For an event that gives a press back. */
export const standsFor = (event: KeyboardEvent, press: Press): void => void presses.set(event, press)

/** The press that is being handled. */
export const pressNow = (key: string): Press => {
  const { event } = window
  return event instanceof KeyboardEvent ? pressOf(event) : { key, at: performance.now() }
}

export const typedAt = (event: KeyboardEvent): number => pressOf(event).at
