import { normalizeGtin } from '@corvessa/domain-core/rules'

export const isBarcode = (text: string): boolean => normalizeGtin(text.trim()) !== null

/** How many digits a barcode has, the usual number first: a long one may end in a shorter one by chance. */
const LENGTHS = [13, 12, 14, 8]

/** Alone or behind a count, and told by its check digit: a slow scanner is no quicker than a person. */
const barcodeAtEnd = (text: string): string | undefined =>
  [text, ...LENGTHS.map(length => text.slice(-length))].find(
    end => normalizeGtin(end) && /^(\d{1,4} ?)?$/.test(text.slice(0, -end.length)),
  )

/**
 * The barcode in a box that takes scans, and what stood there before it. Of that only a count means something: "3" and then
 * the scan. `scanned` is what came too quickly for a person.
 */
export const scanInto = (typed: string, scanned: string | null): { count: number | null; gtin: string } | null => {
  const text = typed.trim()
  const quick = scanned?.trim() ?? ''
  const gtin = isBarcode(quick) && text.endsWith(quick) ? quick : barcodeAtEnd(text)
  if (gtin === undefined) return null
  const before = text.slice(0, -gtin.length).trim()
  return { count: /^\d{1,4}$/.test(before) ? Number(before) : null, gtin }
}
