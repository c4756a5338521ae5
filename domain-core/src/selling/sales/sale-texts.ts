/** What people may write beside a sale, of its buyer and its payments: the counter and the records take the same. */
export const MOMO_REFERENCE_MAX = 64

const BUYER_NAME_MAX = 80
export const TIN_MAX = 20

const TIN = /^[A-Z0-9][A-Z0-9-]*$/

/** As it is written everywhere; null for what is no taxpayer's number. */
export const tinOf = (value: unknown): string | null => {
  if (typeof value !== 'string') return null
  const tin = value.replace(/\s/g, '').toUpperCase()
  return tin.length <= TIN_MAX && TIN.test(tin) ? tin : null
}

/** Also what no one sees on a receipt, and half of a character. */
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

/** A number that may be left out: null then, and undefined for one that is none. */
export const optionalTin = (value: unknown): string | null | undefined =>
  isBlank(value) ? null : (tinOf(value) ?? undefined)
