/** The days that the lists about stock look at: the 90 up to the one asked for. */
import type { TimeSpan } from '../../database/turns.ts'
import { addCalendarDays, daysBetween, nextCalendarDate, startOfDay } from '../../vocabulary/calendar.ts'

/** Calendar days, both counted. */
export interface Days {
  first: string
  last: string
}

const WINDOW_DAYS = 90

export const windowUpTo = (day: string): Days => ({ first: addCalendarDays(day, 1 - WINDOW_DAYS), last: day })

export const timeOf = ({ first, last }: Days, zone: string): TimeSpan => ({
  from: startOfDay(first, zone),
  before: startOfDay(nextCalendarDate(last), zone),
})

export const eachDay = ({ first, last }: Days, zone: string): (TimeSpan & { day: string })[] =>
  Array.from({ length: daysBetween(first, last) + 1 }, (_, at) => {
    const day = addCalendarDays(first, at)
    return { day, ...timeOf({ first: day, last: day }, zone) }
  })
