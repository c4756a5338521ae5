import { markOf } from '../marks.ts'
import { GOES_ON_MS, type Press, pressOf, READ_MS } from '../presses.ts'
import { takesTyping } from '../text-fields.ts'
import { isSame, type Said, saidBy } from './said-by.ts'

/** What a key does: the name of the steps that people know by heart, or else what it presses. */
type Meaning = string | Said

const isKnownByHeart = (meaning: Meaning): meaning is string => typeof meaning === 'string'

const meansSame = (one: Meaning, other: Meaning): boolean =>
  isKnownByHeart(one) || isKnownByHeart(other) ? one === other : isSame(one, other)

const warningOf = (meaning: Meaning): string | undefined => (isKnownByHeart(meaning) ? undefined : meaning.warns)

/** What each press did. When the key is pressed again and again, what the first press did. */
const meanings = new WeakMap<Press, Meaning>()

/** What the presses before did. One that another rule has kept out did nothing, and is passed over. */
const lastMeaning = (press: Press | undefined): Meaning | undefined =>
  press && (meanings.get(press) ?? lastMeaning(press.before))

/** Whether the press counts that would have this meaning now, on a screen that is there since `shownAt`. */
export const counts = (press: Press, meaning: Meaning, shownAt: number): boolean => {
  const { key, at, before } = press
  const did = lastMeaning(before)
  press.before = undefined
  meanings.set(press, meaning)
  // Pressed twice at once, F7 would print two receipts.
  if (before && /^F\d+$/.test(key) && at <= before.at + READ_MS) return false
  if (!before || !did) return true
  const nobodyReads = isKnownByHeart(did) && isKnownByHeart(meaning)
  const readFrom = nobodyReads ? before.at : Math.max(before.at, shownAt)
  // A warning is a whole sentence, and many people press Enter once more at the end of a sale.
  const warnsAnew = warningOf(meaning) !== undefined && warningOf(meaning) !== warningOf(did)
  if (at > readFrom + (warnsAnew ? GOES_ON_MS : READ_MS)) return true
  meanings.set(press, did)
  return meansSame(meaning, did)
}

const confirms = (event: KeyboardEvent): boolean =>
  /^(Enter|F\d+)$/.test(event.key) || (event.key === ' ' && !takesTyping(event.target))

/** When the focus came to where it is. */
let focusedAt = 0

/**
 * People press Enter, Space or a function key again before they can have read what the first press brought up. So soon, the key
 * does the same as before, or nothing. Between steps that people know by heart (`steps`) there is nothing to read: there only the
 * time since the press before counts.
 */
export const repeatsUnread = (event: KeyboardEvent): boolean => {
  const focused = document.activeElement
  return confirms(event) && !counts(pressOf(event), markOf(focused, 'steps') || saidBy(focused), focusedAt)
}

export const watchFocus = (): void =>
  window.addEventListener('focusin', ({ timeStamp }) => {
    focusedAt = timeStamp
  })
