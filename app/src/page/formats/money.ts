/** Amounts are whole numbers of the currency's minor units (pesewas). */
import type { Currency } from '@corvessa/country-pack-ghana'
import { CURRENCY } from './country.ts'

export const decimalsOf = ({ minorUnitsPerMajorUnit }: Currency): number =>
  Math.round(Math.log10(minorUnitsPerMajorUnit))

export const formatMoney = (amount: number, currency: Currency): string => {
  const decimals = decimalsOf(currency)
  const digits = String(Math.abs(amount)).padStart(decimals + 1, '0')
  const major = digits.slice(0, digits.length - decimals).replaceAll(/\B(?=(\d{3})+$)/g, ',')
  const minor = decimals > 0 ? `.${digits.slice(-decimals)}` : ''
  return `${currency.code} ${amount < 0 ? '-' : ''}${major}${minor}`
}

export const formatLocalMoney = (amount: number): string => formatMoney(amount, CURRENCY)

/** The amount that a person typed, or null: no sign, no grouping, never rounded. */
export const parseMoney = (text: string, currency: Currency): number | null => {
  const [, major, minor = ''] = /^(\d+)(?:\.(\d*))?$/.exec(text.trim()) ?? []
  const decimals = decimalsOf(currency)
  if (major === undefined || minor.length > decimals) return null
  const amount = Number(major) * currency.minorUnitsPerMajorUnit + Number(minor.padEnd(decimals, '0'))
  return Number.isSafeInteger(amount) ? amount : null
}

/** A rate in basis points: 250 is "2.5%". */
export const percent = (basisPoints: number): string => {
  const rest = String(Math.abs(basisPoints % 100))
    .padStart(2, '0')
    .replace(/0+$/, '')
  return `${Math.trunc(basisPoints / 100)}${rest && `.${rest}`}%`
}
