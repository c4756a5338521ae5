/** Which presses count when the same key is pressed again and again. */

/** Nobody has read anything sooner. */
export const READ_MS = 400

/** Where a press goes, and what is said there. */
export type Said = readonly unknown[]

/** What a press does. Steps that are known by heart have a name; all else is read first. */
export type Meaning = string | Said

export interface Press {
  key: string
  /** When it was typed, on the clock of the page's events. A key that has to wait keeps it. */
  at: number
  /** The press before it, of the same key, until it is known what this one means. */
  before?: Press | undefined
  /** What the key meant when somebody began to press it again and again. */
  meaning?: Meaning
}

let last: Press | undefined
let lastButOneAt = 0

export const newPress = (key: string, at: number): Press => {
  lastButOneAt = last?.at ?? 0
  last = { key, at, before: last?.key === key ? last : undefined }
  return last
}

/** Whether something else was pressed between that moment and the press that is being handled. */
export const pressedBetween = (at: number): boolean => lastButOneAt > at

export const typedSince = (at: number): boolean => last !== undefined && last.at > at

export const isSame = (one: Meaning, other: Meaning): boolean =>
  one === other || (!isKnownByHeart(one) && one.every((part, place) => part === other[place]))

const isKnownByHeart = (meaning: Meaning): meaning is string => typeof meaning === 'string'

/**
 * Whether the press is for what it would do now. The same key may have come again before anybody can have read what it
 * brought up, which was shown at that time: then it is for what stood there before.
 */
export const counts = (press: Press, meaning: Meaning, shownAt: number): boolean => {
  const { key, at, before } = press
  press.before = undefined
  press.meaning = meaning
  // Each does one thing, and at once once: nobody wants two papers.
  if (before && /^F\d+$/.test(key) && at <= before.at + READ_MS) return false
  if (!before?.meaning) return true
  const nobodyReads = isKnownByHeart(before.meaning) && isKnownByHeart(meaning)
  const readFrom = nobodyReads ? before.at : Math.max(before.at, shownAt)
  if (at <= readFrom + READ_MS) press.meaning = before.meaning
  return isSame(meaning, press.meaning)
}
