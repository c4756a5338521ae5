/** The rules for what is typed about a sale's buyer and payments. The counter and the records use the same ones. */
export const MOMO_REFERENCE_MAX = 64

const BUYER_NAME_MAX = 80
export const TIN_MAX = 20

const TIN = /^[A-Z0-9][A-Z0-9-]*$/

/** The taxpayer's number in capitals and without blanks, as it is written everywhere; null for a value that is none. */
export const tinOf = (value: unknown): string | null => {
  if (typeof value !== 'string') return null
  const tin = value.replace(/\s/g, '').toUpperCase()
  return tin.length <= TIN_MAX && TIN.test(tin) ? tin : null
}

/** Control characters, line breaks, characters that nobody sees on a receipt, and halves of characters. */
const UNPRINTABLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Cs}]/u

export const buyerNameOf = (value: unknown): string | null => {
  if (typeof value !== 'string') return null
  const written = value.normalize('NFC')
  if (UNPRINTABLE.test(written)) return null
  const name = written.trim().replace(/ {2,}/g, ' ')
  return name !== '' && [...name].length <= BUYER_NAME_MAX ? name : null
}

export const isBlank = (value: unknown): boolean =>
  value === undefined || value === null || (typeof value === 'string' && value.trim() === '')

/** A taxpayer's number that may be left out. Null when it is; undefined for a value that is no such number. */
export const optionalTin = (value: unknown): string | null | undefined =>
  isBlank(value) ? null : (tinOf(value) ?? undefined)
