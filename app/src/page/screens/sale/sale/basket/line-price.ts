/** Another price for a line, typed as a price or as a share off the list price. */
import { percentOf } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { formatLocalMoney, parseMoney } from '../../../../kit/formats/money.ts'

export interface PriceChangeInput {
  by: 'price' | 'percent'
  text: string
}

export const PRICE_SHARES = ['5', '10', '15', '20'] as const

/** A share in hundredths of a percent, above 0 and at most 100 %: fractions of 2 would round some prices wrongly. */
const shareOf = (text: string): number | null => {
  const [, whole, part = ''] = /^(\d{1,3})(?:\.(\d{1,2}))?$/.exec(text.trim()) ?? []
  const share = Number(whole) * 100 + Number(part.padEnd(2, '0'))
  return share > 0 && share <= 10_000 ? share : null
}

/** Null for what can't be read, and for the price that it has already. */
export const newLinePrice = (listPrice: number, { by, text }: PriceChangeInput): number | null => {
  const share = by === 'percent' ? shareOf(text) : null
  const discounted = share === null ? null : Math.floor((listPrice * (10_000 - share) + 5000) / 10_000)
  const price = by === 'price' ? parseMoney(text, CURRENCY) : discounted
  return price === listPrice ? null : price
}

export interface LineDiscount {
  /** What the line costs less; below zero when the price was raised. */
  amount: number
  percent: number | null
}

export const lineDiscountOf = (listPrice: number, newPrice: number, quantity: number): LineDiscount => ({
  amount: (listPrice - newPrice) * quantity,
  percent: percentOf((listPrice - newPrice) * quantity, listPrice * quantity),
})

export const shareText = (percent: number): string => t('price.share', { share: Math.abs(percent) })

export const pricePreviewText = ({ amount, percent }: LineDiscount, newPrice: number, packLevel: string): string =>
  t(amount >= 0 ? 'price.preview' : 'price.previewRaised', {
    price: formatLocalMoney(newPrice),
    packLevel,
    amount: formatLocalMoney(Math.abs(amount)),
    share: percent === null ? '' : shareText(percent),
  }).replace(' ()', '')
