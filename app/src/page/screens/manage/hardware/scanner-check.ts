/** Checks whether a scanner ends each scan with Enter, as the counter needs it. */
import { isBarcode } from '../../../kit/formats/barcode.ts'

/** Without a key for so long, a scan is over. */
export const SCAN_ENDS_MS = 400
const BURST_KEYS = 8
const BURST_GAP_MS = 50

export interface ScannerCheck {
  /** The text read so far. */
  text: string
  /** When each key of it came, in milliseconds. */
  times: readonly number[]
  /** `text` is what the scanner read. */
  verdict: { kind: 'waiting' } | { kind: 'ok' | 'notPack' | 'noEnter' | 'tab'; text: string }
}

export const SCANNER_CHECK_START: ScannerCheck = { text: '', times: [], verdict: { kind: 'waiting' } }

const judged = (kind: 'ok' | 'notPack' | 'noEnter' | 'tab', text: string): ScannerCheck => ({
  text: '',
  times: [],
  verdict: { kind, text },
})

/** Whether the keys came quicker than a person can type. */
const looksLikeScanner = (times: readonly number[]): boolean =>
  times.length >= BURST_KEYS && times.every((time, at) => at === 0 || time - (times[at - 1] ?? 0) <= BURST_GAP_MS)

/** The check after one more key. A key that doesn't matter leaves it as it was. */
export const scannerCheckStep = (check: ScannerCheck, key: string, at: number): ScannerCheck => {
  const { text, times } = check
  if (key === 'Enter') {
    const read = text.trim()
    return read === '' ? check : judged(isBarcode(read) ? 'ok' : 'notPack', read)
  }
  if (key === 'Tab') return looksLikeScanner(times) ? judged('tab', text) : check
  if ([...key].length > 1) return check
  const last = times.at(-1)
  return last === undefined || at - last > SCAN_ENDS_MS
    ? { text: key, times: [at], verdict: { kind: 'waiting' } }
    : { ...check, text: text + key, times: [...times, at] }
}

/** The check after `SCAN_ENDS_MS` without a key. */
export const scannerCheckIdle = (check: ScannerCheck): ScannerCheck =>
  looksLikeScanner(check.times) ? judged('noEnter', check.text) : check
