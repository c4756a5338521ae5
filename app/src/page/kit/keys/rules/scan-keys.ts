/**
 * Tells the keys of a scanner from those of a person.
 *
 * Time alone can't. Some scanners type no quicker than a person. A busy PC tears a scan apart. And Windows dates a key when the
 * browser took it: whatever was typed while the PC was busy seems to come at once. So the text decides wherever it can: a
 * barcode has a check digit, and a name, a date or a phone number is none.
 */
import { barcodeAtEnd, isBarcode } from '../../formats/barcode.ts'
import type { Press } from '../presses.ts'

/** A person never types so many keys, each so soon after the one before, unless the PC was busy meanwhile. */
const SCAN_KEYS = 8
const SCAN_GAP_MS = 35
/** Nobody copies a long number at such a pace from its first digit to its last. */
const SLOW_SCAN_GAP_MS = 120
/** A shorter one can be another number by chance. */
const LONG_BARCODE = 12
/** The last day of 2030 has the check digit of a short barcode. */
const DATE = /^[0-3]\d[01]\d20\d\d$/
/** What a scanner reads from a square code: an address, or a barcode with more behind it. */
const SQUARE_CODE = /^(\w+:\/\/|(\][a-z]\d)?01\d{14})/i

type Key = Pick<Press, 'key' | 'at'>

/** Figures are known for what they are. Words can have digits in them, and may look like a barcode by chance. */
type Into = 'figures' | 'words' | 'nothing'

export const textOf = (keys: readonly Key[]): string => keys.map(({ key }) => key).join('')

const isQuick = (keys: readonly Key[], place: number, gapMs = SCAN_GAP_MS): boolean =>
  keys[place]!.at - keys[place - 1]!.at <= gapMs

/** Enter, Tab and the like: a scan ends there. */
const isNamed = ({ key }: Key): boolean => [...key].length > 1

/** How many of the first keys came each so soon after the one before. */
const quickAtStart = (keys: readonly Key[]): number => {
  const end = keys.findIndex((key, place) => isNamed(key) || (place > 0 && !isQuick(keys, place)))
  return end < 0 ? keys.length : end
}

const quickAtEnd = (keys: readonly Key[]): readonly Key[] =>
  keys.slice(
    Math.max(
      0,
      keys.findLastIndex((_, place) => place > 0 && !isQuick(keys, place)),
    ),
  )

/** The text at the end that came too quickly for a person, unless it reads as words. */
export const quickText = (keys: readonly Key[]): string | null => {
  const text = textOf(quickAtEnd(keys))
  return text.length < SCAN_KEYS || (/^\D{8}|\s/.test(text) && !SQUARE_CODE.test(text)) ? null : text
}

/** Whether these keys, of which the last may still wait, begin with a scan. */
export const beginsWithScan = (keys: readonly Key[]): boolean => quickAtStart(keys) >= SCAN_KEYS

/** Whether the key at `place` is one of a scan's. */
export const isInScan = (keys: readonly Key[], place: number): boolean => {
  const before = quickAtEnd(keys.slice(0, place + 1)).length
  if (before - 1 + quickAtStart(keys.slice(place)) >= SCAN_KEYS) return true
  const end = keys.findIndex((key, at) => at > place && isNamed(key))
  const barcode = end > 0 ? longBarcode(keys.slice(0, end)) : undefined
  return barcode !== undefined && place >= end - barcode.length
}

const longBarcode = (keys: readonly Key[]): string | undefined => {
  const barcode = barcodeAtEnd(/\d*$/.exec(textOf(keys))![0])
  return barcode !== undefined && barcode.length >= LONG_BARCODE ? barcode : undefined
}

/** The scan that these keys end with, in a box that takes none. */
export const scanAtEnd = (keys: readonly Key[], into: Into): string | null => {
  const quick = quickText(keys)
  if (quick !== null && !DATE.test(quick) && (isBarcode(quick) || SQUARE_CODE.test(quick))) return quick
  // One that was misread, or a code of letters.
  const isNoPersons = into === 'words' ? /^\d{13,}$/ : /[a-z]|^\d{12,}$/i
  if (quick !== null && isNoPersons.test(quick)) return quick
  const barcode = longBarcode(keys)
  if (barcode === undefined || into !== 'words') return barcode ?? null
  const ofBarcode = keys.slice(-barcode.length)
  const within = (gapMs: number) => ofBarcode.filter((_, place) => place > 0 && isQuick(ofBarcode, place, gapMs)).length
  // Torn in two, most of its keys still came quickly. Those of a slow scanner come one like the other.
  return within(SCAN_GAP_MS) >= SCAN_KEYS - 1 || within(SLOW_SCAN_GAP_MS) === barcode.length - 1 ? barcode : null
}
