/**
 * What was asked for and isn't in the basket: scanned or typed in vain, or where something else belongs. It would be handed over
 * unpaid, so the search says it, and the payment once more before the sale is recorded.
 */
import { t } from '../../../../shared/texts/index.ts'
import { isBarcode } from '../../../kit/formats/barcode.ts'
import type { Basket, PickedPack } from './basket/basket.ts'

export interface Missed {
  /** The barcode or the name, as it was scanned or typed. */
  text: string
  /** What it is, once the records have said so. */
  product: { name: string; stockItemId: string | undefined } | null
  at: number
  /** At the payment. Whoever goes on then knows it. */
  told: boolean
  /** The next product was scanned so soon that nobody can have read that this one wasn't found. */
  unread: boolean
}

/** The next customer's first product comes no sooner, and one customer's products hardly come later. */
const NEXT_CUSTOMER_MS = 10_000

/** A sale begins: what was asked for long before its first line, another customer wanted. */
export const ofThisCustomer = (missed: readonly Missed[], now: number): readonly Missed[] =>
  missed.filter(({ at }) => now < at + NEXT_CUSTOMER_MS)

/** The rest is told again: who scans one of two anew may have forgotten the other. */
const without = (missed: readonly Missed[], isThere: (one: Missed) => boolean): readonly Missed[] =>
  missed.some(isThere) ? missed.filter(one => !isThere(one)).map(one => ({ ...one, told: false })) : missed

/** Once there are more of these lines in the basket, however they came there. */
export const withoutLines = (missed: readonly Missed[], more: Basket): readonly Missed[] =>
  without(missed, ({ product }) => more.some(({ stockItemId }) => stockItemId === product?.stockItemId))

/** Once this pack has come into the basket: what couldn't be found by itself was found so. */
export const withoutFound = (missed: readonly Missed[], { entered, gtin }: PickedPack): readonly Missed[] =>
  without(missed, ({ text, product, told, unread }) => {
    if (text === gtin) return true
    if (product?.stockItemId) return false
    if (entered !== 'scan') return true
    // Who scans on without a look means another product than the barcode or the name before.
    return !isBarcode(text) && (told || !unread)
  })

/** Null when nothing is missing. */
export const missedText = (missed: readonly Missed[]): string | null => {
  const names = missed.map(({ text, product }) => product?.name ?? `“${text}”`)
  return names.length === 0 ? null : t('search.notAdded', { names: names.join(t('list.separator')) })
}
