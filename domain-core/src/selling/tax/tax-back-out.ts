/**
 * Prices include their tax. How much of a line's total is tax is worked out once, when it is sold, and frozen with the line:
 * a return takes back its share of the same amounts, whatever the levies are by then.
 *
 * Everything is reckoned in whole numbers of any size: an amount times its rate is more than a number holds exactly.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { fields, type Is, isFlag, isText, isWhole, listOf } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import type { Levy, LineTax } from './tax.ts'

/** Rates are hundredths of a percent: so many are a whole. */
const WHOLE = 10_000

type Rate = Pick<Levy, 'code' | 'rate'>

const isAmount: Is<number> = value => isWholeNumber(value, 0)

/** Answers how much of an amount with tax each levy is. The tax in all is rounded once, and shared out by largest remainder. */
export const backOutTax = (gross: number, levies: readonly Rate[]): Levy[] => {
  if (!isAmount(gross)) throw new Error('A line total is a whole number of minor units.')
  if (!levies.every(({ rate }) => isAmount(rate))) throw new Error('A rate is a whole number of basis points.')
  const total = BigInt(gross)
  const rates = levies.reduce((sum, { rate }) => sum + BigInt(rate), 0n)
  const base = BigInt(WHOLE) + rates
  const taxInAll = (2n * total * rates + base) / (2n * base)
  const shares = levies.map(({ rate }, place) => {
    const share = total * BigInt(rate)
    return { place, amount: share / base, remainder: share % base }
  })
  let owed = taxInAll - shares.reduce((sum, { amount }) => sum + amount, 0n)
  for (const share of shares.toSorted((a, b) => Number(b.remainder - a.remainder) || a.place - b.place)) {
    if (owed === 0n) break
    share.amount += 1n
    owed -= 1n
  }
  return levies.map(({ code, rate }, place) => ({ code, rate, amount: Number(shares[place]!.amount) }))
}

/** A product whose category nobody settled is taxed rather than exempted. */
export const lineTaxOf = (
  lineTotal: number,
  taxCategory: string | null,
  { taxCategories, tax }: Pick<CountryPack, 'taxCategories' | 'tax'>,
): LineTax => {
  const confirmed = taxCategory !== null && taxCategories.includes(taxCategory)
  const category = confirmed ? taxCategory : tax.unsetSellsAs
  const levies = tax.taxed.includes(category) ? backOutTax(lineTotal, tax.levies) : []
  return { category, unconfirmed: !confirmed, levies }
}

export interface ReturnedPacks {
  /** The packs of the line that were sold. */
  sold: number
  returnedBefore: number
  returnedNow: number
}

/** The share is cumulative: all returns of a line together take back exactly what it held, however it is divided. */
export const returnedTax = (tax: LineTax, { sold, returnedBefore, returnedNow }: ReturnedPacks): LineTax => {
  const upTo = (amount: number, packs: number) =>
    sold > 0 ? Number((BigInt(amount) * BigInt(Math.min(sold, packs))) / BigInt(sold)) : 0
  const levies = tax.levies.map(levy => ({
    ...levy,
    amount: upTo(levy.amount, returnedBefore + returnedNow) - upTo(levy.amount, returnedBefore),
  }))
  return { ...tax, levies }
}

export const isLineTax = fields<LineTax>({
  category: isText,
  unconfirmed: isFlag,
  levies: listOf(fields<Levy>({ code: isText, rate: isWhole, amount: isSum })),
})

/** Whether the amounts are what the line's own rates give, which need not be those of today. */
export const taxMatchesLine = ({ levies }: LineTax, lineTotal: unknown): boolean => {
  if (!isAmount(lineTotal)) return false
  if (new Set(levies.map(({ code }) => code)).size < levies.length) return false
  if (levies.some(({ rate }) => rate < 0) || levies.reduce((sum, { rate }) => sum + rate, 0) > WHOLE) return false
  return backOutTax(lineTotal, levies).every(({ amount }, place) => amount === levies[place]!.amount)
}

export const taxOf = (levies: readonly Pick<Levy, 'amount'>[]): number =>
  levies.reduce((sum, { amount }) => sum + amount, 0)
