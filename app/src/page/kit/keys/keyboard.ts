/**
 * Every key comes into the page here, before any part of the page hears of it:
 * 1. A key held down is one press: it picks and confirms once. What moves about, corrects or writes into a box repeats.
 * 2. A part that is not ready yet holds what is typed. It comes by here again once it is given back.
 * 3. What a scanner types goes nowhere but into a box that takes scans.
 */
import { noteKey } from './double-presses.ts'
import { typedAt } from './replay.ts'
import { refuseScan } from './scans.ts'
import { isWritten, takesTyping } from './text-fields.ts'

/** Answers whether it took the key. */
type KeyHolder = (event: KeyboardEvent) => boolean

const holders = new Set<KeyHolder>()

export const addKeyHolder = (holder: KeyHolder): (() => void) => {
  holders.add(holder)
  return () => holders.delete(holder)
}

const repeats = (event: KeyboardEvent): boolean =>
  /^(Arrow\w+|Page\w+|Tab|Backspace|Delete)$/.test(event.key) || (isWritten(event) && takesTyping(event.target))

const admit = (event: KeyboardEvent): void => {
  if (!event.repeat) noteKey(event)
  const stopped =
    (event.repeat && !repeats(event)) ||
    [...holders].some(holds => holds(event)) ||
    (!event.repeat && refuseScan(event, typedAt(event)))
  if (!stopped) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Before anything is drawn: of all who listen, the first one hears a key first. */
export const openKeyboard = (): void => window.addEventListener('keydown', admit, true)
