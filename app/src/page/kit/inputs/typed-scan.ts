import { scanInto } from '../formats/barcode.ts'
import { scannedText } from '../keys/rules/scans.ts'

/**
 * Whether the text is only a number. In a search it was typed as a count before a scan, and must not find a product that
 * merely has it in its name.
 */
export const isCountAlone = (text: string): boolean => /^\d{1,6}$/.test(text.trim())

/**
 * For a box that takes scans, when Enter is pressed: null when a person typed the text, else the scanned barcode as `gtin`,
 * which is null for a scan that didn't read properly.
 */
export const typedScan = (text: string): { gtin: string | null } | null => {
  const scanned = scannedText()
  const gtin = scanInto(text, scanned)?.gtin ?? null
  return gtin !== null || (scanned !== null && /^\d+$/.test(text.trim())) ? { gtin } : null
}
