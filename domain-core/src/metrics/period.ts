/** The days that a figure is asked for, and the instants at which they begin and end. */
import {
  addCalendarDays,
  dayOfWeek,
  daysBetween,
  isCalendarDate,
  lastOfMonth,
  nextCalendarDate,
  startOfDay,
} from '../vocabulary/calendar.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import { refuse } from '../vocabulary/refusal.ts'

const PERIOD_KINDS = ['day', 'week', 'month', 'dates'] as const
/**
 * Counts both ends: 1 January to 31 December of a leap year is 366 days and just fits.
 */
export const MAX_PERIOD_DAYS = 366

export type Period =
  | { kind: 'day'; day: string }
  /** From Monday to Sunday, the one that holds the day. */
  | { kind: 'week'; day: string }
  /** "YYYY-MM". */
  | { kind: 'month'; month: string }
  | { kind: 'dates'; from: string; to: string }

/** Both included. */
export interface Days {
  from: string
  to: string
}

/**
 * Declared as a function with the return type `never`, so that TypeScript also narrows types after
 * a bare call, as in daysOf and datesFrom.
 */
export function invalidAsk(sentence: string): never {
  refuse('invalidFilter', sentence)
}

/**
 * Checks the dates after daysAsked because the ends of a week or month are worked out, not given,
 * and may fall outside the calendar even when the day asked for does not.
 */
export const daysOf = (period: unknown): Days => {
  const days = daysAsked(period)
  if (!isCalendarDate(days.from) || !isCalendarDate(days.to)) invalidAsk('That period is outside the calendar.')
  return days
}

/**
 * The cast only allows the fields to be read; each stays unknown until its own check, and fields
 * that the kind does not use are ignored.
 */
const daysAsked = (period: unknown): Days => {
  if (typeof period !== 'object' || period === null) return invalidAsk('A metric is asked for over a period.')
  const { kind, day, month, from, to } = period as Readonly<Record<string, unknown>>
  if (!isOneOf(PERIOD_KINDS, kind)) return invalidAsk('A period is a day, a week, a month or dates.')
  if (kind === 'month') return monthOf(month)
  if (kind === 'dates') return datesFrom(dateAsked(from, 'From'), dateAsked(to, 'To'))
  const date = dateAsked(day, 'The day')
  if (kind === 'day') return { from: date, to: date }
  // Steps back to Monday: a Wednesday, 3, gives (3 + 6) % 7 = 2 days, a Monday 0, and a Sunday, 0,
  // gives 6, so it closes its week instead of opening the next.
  const monday = addCalendarDays(date, -((dayOfWeek(date) + 6) % 7))
  return { from: monday, to: addCalendarDays(monday, 6) }
}

const dateAsked = (value: unknown, words: string): string =>
  isCalendarDate(value) ? value : invalidAsk(`${words} is a calendar date, written YYYY-MM-DD.`)

const monthOf = (month: unknown): Days => {
  if (typeof month !== 'string' || !/^\d{4}-(0[1-9]|1[0-2])$/.test(month)) {
    return invalidAsk('The month is written YYYY-MM.')
  }
  return { from: `${month}-01`, to: lastOfMonth(`${month}-01`) }
}

/**
 * Dates written YYYY-MM-DD sort as text in calendar order. The order is checked first, since a
 * reversed pair would have a negative length and pass the limit.
 */
const datesFrom = (from: string, to: string): Days => {
  if (from > to) invalidAsk('From is on or before To.')
  if (daysBetween(from, to) >= MAX_PERIOD_DAYS) invalidAsk(`A period is at most ${MAX_PERIOD_DAYS} days.`)
  return { from, to }
}

/** From the start of its first day up to the start of the one after its last. */
export interface Span {
  starts: number
  ends: number
}

/**
 * Goes through the next calendar date instead of adding 24 hours, because a day on which the
 * clocks change is longer or shorter. `ends` itself is outside the span.
 */
export const wholeSpan = ({ from, to }: Days, timeZone: string): Span => ({
  starts: startOfDay(from, timeZone),
  ends: startOfDay(nextCalendarDate(to), timeZone),
})

/**
 * One more than the difference, as both ends count: the 1st to the 3rd differ by 2 and give three
 * days.
 */
export const daysIn = ({ from, to }: Days): string[] =>
  Array.from({ length: daysBetween(from, to) + 1 }, (_, day) => addCalendarDays(from, day))
