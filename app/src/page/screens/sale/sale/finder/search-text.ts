/** Reads the text of the search box: a product's name or a barcode, with a count before it or without. */
import { ASKED_COUNT_MAX, ASKED_WORD_MAX, askedWordOf } from '@corvessa/domain-core/rules'
import { scanInto } from '../../../../kit/formats/barcode.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import type { Product } from '../basket/basket.ts'

export type BasketInput =
  | { kind: 'blank' }
  /** The quantity is 0 where something else than a count stood before the scan. */
  | { kind: 'scan'; quantity: number; gtin: string }
  | { kind: 'search'; quantity: number; text: string }

/**
 * "3 paracetamol" is three of it, and "3" or "3*" before a barcode three of that pack. A scan takes the place of a name that
 * was begun. `scanned` is the text that came too quickly for a person.
 */
export const parseBasketInput = (typed: string, scanned: string | null = null): BasketInput => {
  const whole = typed
    .replace(/^\s*(\d{1,4})\s*\*/, '$1 ')
    .replace(/\s+/g, ' ')
    .trim()
  if (whole === '') return { kind: 'blank' }
  const scan = scanInto(whole, scanned)
  if (scan) {
    const { gtin, count } = scan
    return { kind: 'scan', quantity: count ?? (/^\d/.test(whole) && whole !== gtin ? 0 : 1), gtin }
  }
  const [, count, text] = /^(\d{1,4}) (.+)$/.exec(whole) ?? []
  const counted = text !== undefined && Number(count) > 0
  return counted ? { kind: 'search', quantity: Number(count), text } : { kind: 'search', quantity: 1, text: whole }
}

/** How many of the product are sold. "7 seas" is one product of that name, not seven. */
export const quantityOf = (
  { quantity, text }: Extract<BasketInput, { kind: 'search' }>,
  product: Product | undefined,
): number => {
  const begins = product && nameAndStrength(product).toLowerCase().startsWith(`${quantity} ${text}`.toLowerCase())
  return begins ? 1 : quantity
}

export const isAllDigits = (text: string): boolean => /^\d+$/.test(text)

/** The product that a customer asked for in vain: the marked one, or else the name that was typed. */
export const askedCandidate = (input: BasketInput, matches: readonly Product[], marked: number) => {
  if (input.kind !== 'search' || isAllDigits(input.text)) return null
  const product = matches[marked]
  if (product?.stockItem) return null
  const asked = [...(product ? nameAndStrength(product) : input.text)].slice(0, ASKED_WORD_MAX).join('')
  const word = askedWordOf(asked)
  return (
    word && {
      word,
      count: Math.min(quantityOf(input, product), ASKED_COUNT_MAX),
      productId: product?.productId ?? null,
    }
  )
}
