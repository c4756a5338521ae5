import { isBarcode, scanInto } from '../formats/barcode.ts'
import { scannedText } from '../keys/scans.ts'

/**
 * For a box that takes scans, at its Enter: what was scanned, by its barcode, which is null when the scan didn't read
 * properly. Null when a person typed something else.
 */
export const typedScan = (text: string): { gtin: string | null } | null => {
  const typed = text.trim()
  const scanned = scannedText()
  const gtin = scanInto(text, scanned)?.gtin ?? (isBarcode(typed) ? typed : null)
  return gtin !== null || (scanned !== null && /^\d+$/.test(typed)) ? { gtin } : null
}
