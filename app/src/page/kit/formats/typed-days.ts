/** A calendar day as people type it, "05/10/2026"; an empty day is none. */
import { isCalendarDate, lastOfMonth } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import { formatDay } from './days.ts'
import { monthFromTyped } from './typed-months.ts'

const TYPED_LENGTH = 10

/** The text of a day's box: the digits typed so far, with the strokes between them. */
export const typedDayOf = (text: string): string => {
  // The stroke behind a single digit ends it: "3/" is "03".
  const digits = text
    .replace(/(?<!\d)\d\/$/, '0$&')
    .replaceAll(/\D/g, '')
    .slice(0, 8)
  // No month has the number 20 or 21: this is a month and its year.
  if (/^\d\d2[01]\d{0,2}$/.test(digits)) return `${digits.slice(0, 2)}/${digits.slice(2)}`
  return [digits.slice(0, 2), digits.slice(2, 4), digits.slice(4)].filter(part => part !== '').join('/')
}

export const dayFromTyped = (text: string): string => {
  const [, date, month, year] = /^(\d{2})\/(\d{2})\/([1-9]\d{3})$/.exec(text) ?? []
  const day = `${year}-${month}-${date}`
  return isCalendarDate(day) ? day : ''
}

/**
 * The last day of a month that was typed with its year alone, as "03/2028" or "03/28"; an empty day for anything else. "03/12"
 * and "03/20" are the beginnings of something longer.
 */
export const lastDayFromTyped = (text: string): string => {
  const month = /^..\/(\d{4}|2[2-9]|[3-9]\d)$/.test(text) && monthFromTyped(text)
  return month ? lastOfMonth(month) : ''
}

export const typedFromDay = (day: string): string => day.split('-').toReversed().join('/')

export interface DayBounds {
  min?: string
  max?: string
}

export const isWithin = (day: string, { min = '', max = '' }: DayBounds): boolean =>
  day !== '' && day >= min && (max === '' || day <= max)

/** What is wrong with a day that was typed to its end. */
export const dayWarning = (text: string, bounds: DayBounds): string | null => {
  const { min, max } = bounds
  const day = dayFromTyped(text)
  if (text.length < TYPED_LENGTH || isWithin(day, bounds)) return null
  if (day === '') return t('date.doesNotExist')
  if (min && max) return t('date.between', { from: formatDay(min), to: formatDay(max) })
  return min ? t('date.onOrAfter', { date: formatDay(min) }) : t('date.onOrBefore', { date: formatDay(max ?? '') })
}
