/** A purchase order as a message, and the chat with the supplier in which it is sent. */
import type { PharmacyDetails } from './lines.ts'
import { nameAndStrength, type PackWords, type PurchaseOrderPrint } from './purchase-order.ts'

export interface PurchaseOrderTextWords {
  title(number: string): string
  to(supplier: string): string
  from(from: string): string
  date(date: string): string
  line(n: number, name: string, quantity: number, pack: string): string
  pack: PackWords
  note(note: string): string
  thanks: string
}

export const purchaseOrderText = (
  { number, supplierName, lines, note }: PurchaseOrderPrint['order'],
  { name, phone }: PharmacyDetails,
  date: string,
  words: PurchaseOrderTextWords,
): string => {
  const from = [name, phone].filter(Boolean).join(', ')
  return [
    words.title(number),
    words.to(supplierName),
    ...(from ? [words.from(from)] : []),
    words.date(date),
    '',
    ...lines.map((line, place) => {
      const { packLevel, baseUnitsPerPack, baseUnit, quantity } = line
      const pack = words.pack(packLevel, baseUnitsPerPack, baseUnit, quantity)
      return words.line(place + 1, nameAndStrength(line), quantity, pack)
    }),
    ...(note ? ['', words.note(note)] : []),
    '',
    words.thanks,
  ].join('\n')
}

/** How a country's own phone numbers become international ones. */
export interface PhoneRule {
  callingCode: string
  trunkPrefix: string
}

/** The digits of a phone number with its country's before them, or null for what can't be one. */
export const whatsAppNumber = (phone: string | null, { callingCode, trunkPrefix }: PhoneRule): string | null => {
  const digits = phone?.replaceAll(/\D/g, '') ?? ''
  if (phone?.trim().startsWith('+')) return digits.length >= 8 ? digits : null
  if (digits.length < 6) return null
  if (digits.startsWith('00')) return digits.slice(2)
  if (digits.startsWith(trunkPrefix)) return callingCode + digits.slice(trunkPrefix.length)
  return digits.startsWith(callingCode) && digits.length > callingCode.length + 6 ? digits : callingCode + digits
}

/** Without a number, the person picks whom to send it to. */
export const whatsAppLink = (text: string, number: string | null): string =>
  `https://wa.me/${number ?? ''}?text=${encodeURIComponent(text)}`
