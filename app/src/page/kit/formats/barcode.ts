import { normalizeGtin } from '@corvessa/domain-core/rules'

export const isBarcode = (text: string): boolean => normalizeGtin(text.trim()) !== null

/** How many digits a barcode has, the usual number first: a long one may end in a shorter one by chance. */
const LENGTHS = [13, 12, 14, 8]

/**
 * The barcode at the end of a text. Its check digit tells it from other numbers: by speed alone, a slow scanner can't be told
 * from a person.
 */
export const barcodeAtEnd = (text: string): string | undefined =>
  [text, ...LENGTHS.map(length => text.slice(-length))].find(normalizeGtin)

/**
 * The barcode in a box that takes scans, and the count typed before it: "3" and then a scan. `scanned` is the text that came
 * too quickly for a person.
 */
export const scanInto = (typed: string, scanned: string | null): { count: number | null; gtin: string } | null => {
  const text = typed.trim()
  const quick = scanned?.trim() ?? ''
  const isQuick = isBarcode(quick) && text.endsWith(quick)
  const gtin = isQuick ? quick : barcodeAtEnd(text)
  if (gtin === undefined) return null
  const before = text.slice(0, -gtin.length).trim()
  const count = /^\d{1,4}$/.test(before) ? Number(before) : null
  // What a person types may end like a barcode by chance, but no name ends with one of the usual length.
  const isBehindName = gtin.length >= 12 && /\D$/.test(before)
  return isQuick || before === '' || count !== null || isBehindName ? { count, gtin } : null
}
