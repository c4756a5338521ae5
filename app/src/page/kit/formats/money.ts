/** Amounts are whole numbers of the currency's minor units (pesewas). */
import type { Currency } from '@corvessa/country-pack-ghana'
import { amount } from '@corvessa/receipt'
import { isBarcode } from './barcode.ts'
import { CURRENCY } from './country.ts'

export { percent } from '@corvessa/receipt'

export const decimalsOf = ({ minorUnitsPerMajorUnit }: Currency): number =>
  Math.round(Math.log10(minorUnitsPerMajorUnit))

export const formatMoney = (minor: number, currency: Currency): string => `${currency.code} ${amount(minor, currency)}`

export const formatLocalMoney = (minor: number): string => formatMoney(minor, CURRENCY)

/** Without the currency, for a place that names it already. */
export const formatLocalFigures = (minor: number): string => amount(minor, CURRENCY)

/** As it would be typed: 1250 pesewas are "12.50". */
export const typedMoney = (minor: number): string =>
  (minor / CURRENCY.minorUnitsPerMajorUnit).toFixed(decimalsOf(CURRENCY))

/** The amount that a person typed, or null: no sign, no grouping, never rounded. */
export const parseMoney = (text: string, currency: Currency): number | null => {
  const [, major, minor = ''] = /^(\d+)(?:\.(\d*))?$/.exec(text.trim()) ?? []
  const decimals = decimalsOf(currency)
  if (major === undefined || minor.length > decimals) return null
  const typed = Number(major) * currency.minorUnitsPerMajorUnit + Number(minor.padEnd(decimals, '0'))
  return Number.isSafeInteger(typed) ? typed : null
}

/** An amount above zero in the pharmacy's money, or null. A barcode is no amount, however it was typed. */
export const typedAmount = (text: string): number | null =>
  isBarcode(text) ? null : parseMoney(text, CURRENCY) || null
