/**
 * Tells a scanner from a person. A scanner types a barcode and then Enter, wherever the focus happens to be: into a PIN,
 * into an amount, on the button that signs somebody out. So what it types counts only in a box that takes scans, which
 * says so with `data-takes-scans`. Any other box is then as it was before the scan, and the Enter presses nothing. A search
 * with `data-takes-scans="anywhere"` has the scan also where the mouse has led the focus to no box at all, and where the
 * boxes around it say with `data-scans-go-on` that nothing was typed there yet. A scanner may type no quicker than a person:
 * in a box for figures its barcode tells it.
 *
 * Where nobody scans, what comes so quickly is from a password manager or from who helps from afar, and counts as typed:
 * such a form has `data-never-scanned`.
 */
import { isBarcode } from '../formats/barcode.ts'
import type { Press } from './presses.ts'
import { pressAgain } from './replay.ts'
import { isWritten, type TextField, takesTyping, writeText } from './text-fields.ts'

/** Nobody types so many keys, each so soon after the one before. */
const SCAN_KEYS = 8
const SCAN_GAP_MS = 35
/** The slowest scanner takes no longer from one key to the next, also on a busy PC. */
const SLOW_GAP_MS = 300
/** A day's eight digits can be a short barcode by chance. */
const LONG_BARCODE = 12
/** A scanner that presses Enter at all does so by then: a later one is somebody's own. */
const SCAN_END_MS = 400

/** With what is marked in it: the next key replaces that. */
type Content = Pick<TextField, 'value' | 'selectionStart' | 'selectionEnd'>

/** Keys that came one right after the other. */
interface Burst {
  written: string
  /** What the boxes held when it began. */
  before: ReadonlyMap<TextField, Content>
  /** Nothing was typed yet where it came: it is for what is scanned next. */
  goesOn: boolean
}

/** A box that the scan itself has opened. */
const NOT_THERE_YET: Content = { value: '', selectionStart: null, selectionEnd: null }

let burst: Burst = { written: '', before: new Map(), goesOn: false }
/** The same, as slowly as some scanners type. */
let slowBurst = burst
let lastAt = 0
let ended = true

const contentsNow = () => {
  const boxes = [...document.querySelectorAll<TextField>('input, textarea')].filter(takesTyping)
  return new Map(
    boxes.map(box => {
      const { value, selectionStart, selectionEnd } = box
      return [box, { value, selectionStart, selectionEnd }]
    }),
  )
}

const restore = (box: TextField, { value, selectionStart, selectionEnd }: Content) => {
  if (value === box.value) return
  writeText(box, value)
  if (selectionStart !== null) box.setSelectionRange(selectionStart, selectionEnd)
}

const hearers = new Set<() => void>()

/** Hears of each scan that was refused, once its box is as it was before. */
export const onRefusedScan = (hear: () => void): (() => void) => {
  hearers.add(hear)
  return () => hearers.delete(hear)
}

const looksScanned = (): boolean => burst.written.length >= SCAN_KEYS

/** For a box that takes scans: what a scanner typed before the key handled now, or null when a person did. */
export const scannedText = (): string | null => (looksScanned() ? burst.written : null)

/** Whether the key that was handled last is part of a scan, by those that were typed after it and still wait. */
export const beginsScan = (later: readonly Press[]): boolean => {
  let written = burst.written.length
  let before = lastAt
  for (const { key, at } of later) {
    if (at - before > SCAN_GAP_MS) break
    if ([...key].length === 1) written++
    before = at
  }
  return written >= SCAN_KEYS
}

/**
 * What is left of waiting keys without the number that they begin with, and its Enter: it was counted for something that
 * isn't there. The digits of the next scan stay.
 */
export const withoutNumber = (keys: readonly Press[]): readonly Press[] => {
  const isScan = (from: number) => {
    const scanned = keys.slice(from, from + SCAN_KEYS)
    return (
      scanned.length === SCAN_KEYS &&
      scanned.every(({ at }, place) => place === 0 || at - scanned[place - 1]!.at <= SCAN_GAP_MS)
    )
  }
  let left = 0
  while (/^(\d|Tab|Enter)$/.test(keys[left]?.key ?? '') && !isScan(left)) {
    if (keys[left++]?.key === 'Enter') break
  }
  return keys.slice(left)
}

/** Answers whether there is a search that may have it. What was scanned so far stands there by then. */
const leadToSearch = (scanned: string): boolean => {
  const search = document.querySelector<TextField>('[data-takes-scans="anywhere"]')
  search?.focus()
  if (!search || document.activeElement !== search) return false
  writeText(search, scanned)
  return true
}

const isForFigures = (box: Element | null): box is TextField =>
  takesTyping(box) && /^(numeric|decimal)$/.test(box.inputMode)

/** For the key that ends a scan. Answers whether that was one which was as slow as a person, and had no place here. */
const refuseSlowScan = (event: KeyboardEvent): boolean => {
  const box = document.activeElement
  const { written, before, goesOn } = slowBurst
  if (!isForFigures(box) || written.length < LONG_BARCODE || !isBarcode(written)) return false
  restore(box, before.get(box) ?? NOT_THERE_YET)
  if (goesOn && leadToSearch(written)) pressAgain(event)
  else for (const hear of hearers) hear()
  return true
}

/**
 * Hears of every key when it is handled, with the time at which it was typed, and answers whether it is part of a scan
 * that has no place here. The first keys of a scan could still be a person's and are written; they are taken back.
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
    // Nobody leaves a box so soon after a long number. The focus stays for the Enter that looks it up.
    const endsScan = event.key === 'Tab' && pause <= SLOW_GAP_MS && /\d{8}$/.test(slowBurst.written)
    if (endsScan) event.preventDefault()
    return false
  }
  if (pause > SCAN_END_MS || box?.closest('[data-never-scanned]')) return false
  if (!looksScanned()) return ends && refuseSlowScan(event)
  const isKnownNow = burst.written.length === SCAN_KEYS && isWritten(event)
  const typesHere = takesTyping(box)
  if (typesHere) restore(box, burst.before.get(box) ?? NOT_THERE_YET)
  if (isKnownNow && (!typesHere || burst.goesOn) && leadToSearch(burst.written.slice(0, -1))) return false
  if (isKnownNow) for (const hear of hearers) hear()
  return true
}
