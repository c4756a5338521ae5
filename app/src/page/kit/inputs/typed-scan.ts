import { scanInto } from '../formats/barcode.ts'
import { scannedText } from '../keys/scans.ts'

/** In a search: it was counted for a scan that found nothing, and must not pick what only has the number in its name. */
export const isCountAlone = (text: string): boolean => /^\d{1,6}$/.test(text.trim())

/**
 * For a box that takes scans, at its Enter: what was scanned, by its barcode, which is null when the scan didn't read
 * properly. Null when a person typed something else.
 */
export const typedScan = (text: string): { gtin: string | null } | null => {
  const scanned = scannedText()
  const gtin = scanInto(text, scanned)?.gtin ?? null
  return gtin !== null || (scanned !== null && /^\d+$/.test(text.trim())) ? { gtin } : null
}
