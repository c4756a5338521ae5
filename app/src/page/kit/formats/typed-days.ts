/** A calendar day as people type it, "05/10/2026"; an empty day is none. */
import { isCalendarDate } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import { formatDay } from './days.ts'

const TYPED_LENGTH = 10

/** The text of a day's box: the digits typed so far, with the strokes between them. */
export const typedDayOf = (text: string): string => {
  const digits = text.replaceAll(/\D/g, '').slice(0, 8)
  return [digits.slice(0, 2), digits.slice(2, 4), digits.slice(4)].filter(part => part !== '').join('/')
}

export const dayFromTyped = (text: string): string => {
  const [, date, month, year] = /^(\d{2})\/(\d{2})\/([1-9]\d{3})$/.exec(text) ?? []
  const day = `${year}-${month}-${date}`
  return isCalendarDate(day) ? day : ''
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
