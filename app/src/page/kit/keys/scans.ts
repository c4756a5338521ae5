/**
 * Tells a scanner from a person. A scanner types a barcode and then Enter, wherever the focus happens to be: into a PIN,
 * into an amount, on the button that signs out. So a scan counts only in a box with `data-takes-scans`. Any other box gets
 * back the text that it had before, and the Enter presses nothing.
 *
 * A search with `data-takes-scans="anywhere"` also gets a scan that came while no box had the focus, or a box inside
 * `data-scans-go-on`, which stands where nothing was typed yet. Some scanners type no quicker than a person: in a box for
 * figures the barcode itself tells them.
 *
 * In a form with `data-never-scanned` quick keys count as typed: they come from a password manager, or from afar.
 */
import { isBarcode } from '../formats/barcode.ts'
import type { Press } from './presses.ts'
import { pressAgain } from './replay.ts'
import { isWritten, type TextField, takesTyping, typeText } from './text-fields.ts'

/** A person never types so many keys, each so soon after the one before. */
const SCAN_KEYS = 8
const SCAN_GAP_MS = 35
/** A scanner's next key is there by then, also on a busy PC: until it is, a digit may be the first of a barcode. */
export const NEXT_KEY_MS = 150
/** The slowest scanner takes no longer from one key to the next. An Enter that comes later is a person's. */
const SLOW_GAP_MS = 300
/** A date of eight digits can be a short barcode by chance. */
const LONG_BARCODE = 12

/** The text of a box, and which part of it is selected: the next key replaces that part. */
type Content = Pick<TextField, 'value' | 'selectionStart' | 'selectionEnd'>

/** Keys that came one right after the other. */
interface Burst {
  written: string
  /** The text of every box when the burst began. */
  before: ReadonlyMap<TextField, Content>
  /** It came inside `data-scans-go-on`. */
  goesOn: boolean
}

/** For a box that the scan itself has opened. */
const NOT_THERE_YET: Content = { value: '', selectionStart: null, selectionEnd: null }

let burst: Burst = { written: '', before: new Map(), goesOn: false }
/** The same, for scanners that type no quicker than a person. */
let slowBurst = burst
let lastAt = 0
let ended = true

const contentOf = ({ value, selectionStart, selectionEnd }: TextField): Content => ({
  value,
  selectionStart,
  selectionEnd,
})

const contentsNow = (): Burst['before'] => {
  const boxes = [...document.querySelectorAll<TextField>('input, textarea')]
  return new Map(boxes.filter(takesTyping).map(box => [box, contentOf(box)]))
}

const restore = (box: TextField, { value, selectionStart, selectionEnd }: Content) => {
  if (value === box.value) return
  box.select()
  typeText(value)
  if (selectionStart !== null) box.setSelectionRange(selectionStart, selectionEnd)
}

const hearers = new Set<() => void>()

/** Calls `hear` for each refused scan, once the box has its old text again. */
export const onRefusedScan = (hear: () => void): (() => void) => {
  hearers.add(hear)
  return () => hearers.delete(hear)
}

/**
 * For a box that takes scans, at its Enter: the scanned text, or null when a person typed. Windows tells when the browser took
 * a key, not when it was pressed: after a busy PC has kept it waiting, a name typed meanwhile comes as quickly as a scan. But
 * no barcode begins with so many letters.
 */
export const scannedText = (): string | null =>
  /^(?!\w+:\/\/)\D{8}|^.{0,7}$/s.test(burst.written) ? null : burst.written

/** How many of the keys came each soon enough after the one before. */
const quickKeys = (keys: readonly Press[], before = keys[0]?.at ?? 0): number => {
  const slow = keys.findIndex(({ at }, place) => at - (keys[place - 1]?.at ?? before) > SCAN_GAP_MS)
  return slow < 0 ? keys.length : slow
}

/** Whether the key handled last is part of a scan, going by the keys that were typed after it and still wait. */
export const beginsScan = (later: readonly Press[]): boolean =>
  burst.written.length + quickKeys(later, lastAt) >= SCAN_KEYS || endsBarcode(later)

/** The first digits of a barcode, behind a digit that a person typed, may look like a barcode too. */
const endsBarcode = (later: readonly Press[]): boolean => {
  const end = later.findIndex(({ key }) => !/^\d$/.test(key))
  const digits = later.slice(0, end).map(({ key }) => key)
  return /^(Enter|Tab)$/.test(later[end]?.key ?? '') && isLongBarcode(slowBurst.written + digits.join(''))
}

const isLongBarcode = (text: string): boolean => text.length >= LONG_BARCODE && isBarcode(text)

/**
 * The waiting keys without the number at their beginning, and its Enter: that was the count of a product that wasn't found.
 * The digits of the next scan stay.
 */
export const withoutNumber = (keys: readonly Press[]): readonly Press[] => {
  let left = 0
  while (/^(\d|Tab|Enter)$/.test(keys[left]?.key ?? '') && quickKeys(keys.slice(left)) < SCAN_KEYS) {
    if (keys[left++]?.key === 'Enter') break
  }
  return keys.slice(left)
}

/** Writes the scan into the search that takes scans anywhere. Answers whether there is one. */
const leadToSearch = (scanned: string): boolean => {
  const search = document.querySelector<TextField>('[data-takes-scans="anywhere"]')
  search?.focus()
  if (!search || document.activeElement !== search) return false
  search.select()
  typeText(scanned)
  return true
}

const isForFigures = (box: Element | null): box is TextField =>
  takesTyping(box) && (/^(numeric|decimal)$/.test(box.inputMode) || box.matches('[data-picks-by-digit]'))

/** For the Enter or Tab after a scan. Answers whether a slow scanner typed into a box for figures. */
const refuseSlowScan = (event: KeyboardEvent): boolean => {
  const box = document.activeElement
  const { written, before, goesOn } = slowBurst
  if (!isForFigures(box) || !isLongBarcode(written)) return false
  restore(box, before.get(box) ?? NOT_THERE_YET)
  if (goesOn && leadToSearch(written)) pressAgain(event)
  else for (const hear of hearers) hear()
  return true
}

/**
 * Called for every key. Answers whether it belongs to a scan in a box that takes none. The first keys of a scan could be a
 * person's, and are written. They are taken back once the scan is known.
 */
export const refuseScan = (event: KeyboardEvent, typedAt: number): boolean => {
  const ends = event.key === 'Enter' || event.key === 'Tab'
  const pause = typedAt - lastAt
  const box = document.activeElement
  const begins = (gap: number) => ended || (!ends && pause > gap)
  if (begins(SCAN_GAP_MS)) {
    burst = { written: '', before: contentsNow(), goesOn: Boolean(box?.closest('[data-scans-go-on]')) }
    if (begins(SLOW_GAP_MS)) slowBurst = { ...burst }
  }
  lastAt = typedAt
  ended = ends
  // Shift, and the control characters between the parts of a code, are on their way among the others.
  if (isWritten(event)) for (const keys of [burst, slowBurst]) keys.written += event.key

  if (box?.closest('[data-takes-scans]')) {
    // The scanner ends with Tab. The focus stays, for the Enter that looks the product up.
    const endsScan = event.key === 'Tab' && pause <= SLOW_GAP_MS && /\d{8}$/.test(slowBurst.written)
    if (endsScan) event.preventDefault()
    return false
  }
  if (pause > SLOW_GAP_MS || box?.closest('[data-never-scanned]')) return false
  if (scannedText() === null) return ends && refuseSlowScan(event)
  const isKnownNow = burst.written.length === SCAN_KEYS && isWritten(event)
  const typesHere = takesTyping(box)
  if (typesHere) restore(box, burst.before.get(box) ?? NOT_THERE_YET)
  if (isKnownNow && (!typesHere || burst.goesOn) && leadToSearch(burst.written.slice(0, -1))) return false
  if (isKnownNow) for (const hear of hearers) hear()
  return true
}
