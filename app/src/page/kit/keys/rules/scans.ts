/**
 * A scanner types a barcode and then Enter, wherever the focus happens to be: into a PIN, into an amount, on the button that
 * signs out. Whether it was a scan, `scan-keys.ts` knows at that Enter.
 */
import { marked, markOf } from '../marks.ts'
import { type Press, pressOf } from '../presses.ts'
import { pressAgain } from '../replay.ts'
import { isWritten, type TextField, takesTyping, typeText } from '../text-fields.ts'
import { sayDropped } from './dropped.ts'
import { beginsWithScan, isInScan, quickText, scanAtEnd, textOf } from './scan-keys.ts'

/** A scanner's next key is there by then, also on a busy PC: until it is, a digit may be the first of a barcode. */
export const NEXT_KEY_MS = 150
/** The slowest scanner takes no longer from one key to the next. */
const SLOW_GAP_MS = 300
/** More than any scan has. */
const KEYS_KEPT = 300

/** The text of a box, and which part of it is selected: the next key replaces that part. */
type Content = Pick<TextField, 'value' | 'selectionStart' | 'selectionEnd'>

interface Written {
  key: string
  at: number
  box: Element | null
  /** What the box had in it before the key. */
  before: Content
  /** Nothing was typed there yet (`scansGoOn`). */
  goesOn: boolean
}

/** What was written last, one key after the other. */
let written: Written[] = []
let ended = true

const NOTHING: Content = { value: '', selectionStart: null, selectionEnd: null }

const contentNow = (): Content => {
  const box = document.activeElement
  if (!takesTyping(box)) return NOTHING
  const { value, selectionStart, selectionEnd } = box
  return { value, selectionStart, selectionEnd }
}

/** What the box with the focus had in it when it got the focus: the first keys of a scan may have led there. */
let whenEntered = NOTHING

export const watchBoxes = (): void =>
  window.addEventListener('focusin', () => {
    whenEntered = contentNow()
  })

const noteWritten = (key: string, at: number): void => {
  const box = document.activeElement
  const last = written.at(-1)
  if (ended || (last?.box !== box && at > last!.at + SLOW_GAP_MS)) written = []
  const goesOn = markOf(box, 'scansGoOn') !== undefined
  written = [...written.slice(-KEYS_KEPT), { key, at, box, before: contentNow(), goesOn }]
  ended = false
}

/** What the box had in it before the scan. A digit that opens a box may stand in it as the first one: that is none of its own. */
const contentBefore = (box: TextField, scanned: string, began: Written): Content => {
  if (began.box === box) return began.before
  return scanned.startsWith(whenEntered.value) ? NOTHING : whenEntered
}

const restore = (box: TextField, { value, selectionStart, selectionEnd }: Content): void => {
  if (value === box.value) return
  box.select()
  typeText(value)
  if (selectionStart !== null) box.setSelectionRange(selectionStart, selectionEnd)
}

/** For a box that takes scans, at its Enter: the scanned text, or null when a person typed. */
export const scannedText = (): string | null => quickText(written)

/** Whether the key handled last is part of a scan, going by the keys that were typed after it and still wait. */
export const beginsScan = (later: readonly Press[]): boolean =>
  written.length > 0 && isInScan([...written, ...later], written.length - 1)

/**
 * The waiting keys without the number at their beginning, and its Enter: that was the count of a product that wasn't found.
 * The digits of the next scan stay.
 */
export const withoutNumber = (keys: readonly Press[]): readonly Press[] => {
  let left = 0
  while (/^(\d|Tab|Enter)$/.test(keys[left]?.key ?? '') && !beginsWithScan(keys.slice(left))) {
    if (keys[left++]?.key === 'Enter') break
  }
  return keys.slice(left)
}

/** Writes the scan into the search that takes scans anywhere. Answers whether there is one. */
const leadToSearch = (scanned: string): boolean => {
  const search = document.querySelector<TextField>(marked('takesScans', 'anywhere'))
  search?.focus()
  if (!search || document.activeElement !== search) return false
  search.select()
  typeText(scanned)
  return true
}

const isForFigures = (box: TextField): boolean =>
  /^(numeric|decimal)$/.test(box.inputMode) || markOf(box, 'picksByDigit') !== undefined

const refuse = (event: KeyboardEvent, pause: number): boolean => {
  const box = document.activeElement
  // On a button, a later Enter is a person's: it presses that button.
  if (!takesTyping(box) && pause > SLOW_GAP_MS) return false
  const into = !takesTyping(box) ? 'nothing' : isForFigures(box) ? 'figures' : 'words'
  const scanned = scanAtEnd(written, into)
  if (scanned === null) return false
  const began = written.at(-scanned.length)!
  if (takesTyping(box)) {
    restore(box, contentBefore(box, scanned, began))
    // "3" and a scan are three of a product: the price, amount or reference that is typed next must not be written behind that 3.
    // A PIN goes on.
    if (/^\d{1,4}$/.test(box.value) && box.type !== 'password') box.select()
  }
  if ((!takesTyping(began.box) || began.goesOn) && leadToSearch(scanned)) {
    ended = false
    pressAgain(event)
  } else sayDropped('scan', scanned)
  return true
}

/**
 * A scan counts only in a box that takes scans. Any other box gets back the text that it had before, the Enter presses nothing,
 * and the screen says so. Where no box had the focus, or nothing was typed yet, the scan goes on to the search that takes scans
 * anywhere.
 */
export const isRefusedScan = (event: KeyboardEvent): boolean => {
  const { key, at } = pressOf(event)
  const box = document.activeElement
  if (isWritten(event)) noteWritten(key, at)
  if (key !== 'Enter' && key !== 'Tab') {
    // Not so Shift, nor the control characters between the parts of a code: they come in the middle of a scan.
    if (/^(Arrow\w+|Backspace|Delete|Escape|F\d+)$/.test(key)) ended = true
    return false
  }
  if (ended) written = []
  const pause = at - (written.at(-1)?.at ?? 0)
  ended = true
  if (markOf(box, 'takesScans') === undefined) return markOf(box, 'neverScanned') === undefined && refuse(event, pause)
  // The scanner ends with Tab. The focus stays, for the Enter that looks the product up.
  if (key === 'Tab' && pause <= SLOW_GAP_MS && /\d{8}$/.test(textOf(written))) {
    event.preventDefault()
    ended = false
  }
  return false
}
