/** A barcode is the GTIN printed on a pack, kept with 14 digits however many the pack shows. */
const PRINTED = /^(\d{8}|\d{12,14})$/

/** The 14 digits of a GTIN whose check digit is right; null for anything else, also with a blank in front. */
export const normalizeGtin = (text: string): string | null => {
  if (!PRINTED.test(text)) return null
  const gtin = text.padStart(14, '0')
  let sum = 0
  for (let place = 0; place < 13; place++) sum += Number(gtin[place]) * (place % 2 === 0 ? 3 : 1)
  return (10 - (sum % 10)) % 10 === Number(gtin[13]) ? gtin : null
}
