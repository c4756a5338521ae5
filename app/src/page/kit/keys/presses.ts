/** Which presses count when the same key is pressed again and again. */

/** Nobody reads a new screen, or sees that a row has moved, in less time. */
export const READ_MS = 400

/** The element that a press goes to, and its text. */
export type Said = readonly unknown[]

/** What a press does: the name of the steps that people know by heart, or else where it goes. */
export type Meaning = string | Said

export interface Press {
  key: string
  /** When it was typed, on the clock of the page's events. A key that has to wait keeps it. */
  at: number
  /** The press before this one, if it was the same key. Forgotten once `meaning` is known. */
  before?: Press | undefined
  /** What the key does. When it is pressed again and again, what the first press did. */
  meaning?: Meaning
  /** The physical key, where Ctrl was held down with it. */
  withCtrl?: string
  /** Of a click that waits: the button, box or choice. */
  clicked?: HTMLElement
}

let last: Press | undefined
/** When another key was pressed last, or a click, before the one that is pressed now. */
let otherAt = 0

export const newPress = (key: string, at: number): Press => {
  if (last && last.key !== key) otherAt = last.at
  last = { key, at, before: last?.key === key ? last : undefined }
  return last
}

/** Whether another key was pressed between that moment and the press that is being handled. */
export const otherPressedSince = (at: number): boolean => otherAt > at

export const typedSince = (at: number): boolean => last !== undefined && last.at > at

export const isSame = (one: Meaning, other: Meaning): boolean =>
  one === other || (!isKnownByHeart(one) && one.every((part, place) => part === other[place]))

const isKnownByHeart = (meaning: Meaning): meaning is string => typeof meaning === 'string'

/**
 * Whether the person means what the press would do now. If the same key comes again too soon after the new screen was
 * shown, at `shownAt`, the press was meant for the old one.
 */
export const counts = (press: Press, meaning: Meaning, shownAt: number): boolean => {
  const { key, at, before } = press
  press.before = undefined
  press.meaning = meaning
  // Pressed twice at once, F7 would print two receipts.
  if (before && /^F\d+$/.test(key) && at <= before.at + READ_MS) return false
  if (!before?.meaning) return true
  const nobodyReads = isKnownByHeart(before.meaning) && isKnownByHeart(meaning)
  const readFrom = nobodyReads ? before.at : Math.max(before.at, shownAt)
  if (at <= readFrom + READ_MS) press.meaning = before.meaning
  return isSame(meaning, press.meaning)
}
