/** The days that the lists about stock look at: the 90 up to the one asked for. */
import type { Db } from '../../database/tables.ts'
import type { TimeSpan } from '../../database/turns.ts'
import { addCalendarDays, nextCalendarDate, startOfDay } from '../../vocabulary/calendar.ts'
import { analyticsTimeZone } from '../analytics-day.ts'

/** Calendar days, both counted. */
export interface Days {
  first: string
  last: string
}

const WINDOW_DAYS = 90

export const windowUpTo = (day: string): Days => ({ first: addCalendarDays(day, 1 - WINDOW_DAYS), last: day })

export const timeOf = async (db: Db, { first, last }: Days): Promise<TimeSpan> => {
  const zone = await analyticsTimeZone(db)
  return { from: startOfDay(first, zone), before: startOfDay(nextCalendarDate(last), zone) }
}
