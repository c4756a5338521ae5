import { normalizeGtin } from '@corvessa/domain-core/rules'

export const isBarcode = (text: string): boolean => normalizeGtin(text.trim()) !== null

/**
 * A barcode that a scanner typed behind what stood in its box already. Of that only a count means something: "3" and then
 * the scan. Null when a person typed it all.
 */
export const scanInto = (typed: string, scanned: string | null): { count: number | null; gtin: string } | null => {
  const gtin = scanned?.trim() ?? ''
  const text = typed.trim()
  if (!isBarcode(gtin) || !text.endsWith(gtin)) return null
  const before = text.slice(0, -gtin.length).trim()
  return { count: /^\d{1,4}$/.test(before) ? Number(before) : null, gtin }
}
