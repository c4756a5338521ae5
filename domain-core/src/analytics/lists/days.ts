/** The days that the lists about stock look at: the 90 up to the one asked for. */
import type { Db } from '../../database/tables.ts'
import { inTurns } from '../../database/turns.ts'
import { addCalendarDays, nextCalendarDate, startOfDay } from '../../vocabulary/calendar.ts'
import { analyticsTimeZone } from '../analytics-day.ts'

/** Calendar days, both counted. */
export interface Span {
  first: string
  last: string
}

/** From the start of the first day until just before the end of the last. */
export interface Instants {
  from: number
  before: number
}

const WINDOW_DAYS = 90

export const windowUpTo = (day: string): Span => ({ first: addCalendarDays(day, 1 - WINDOW_DAYS), last: day })

export const instantsOf = async (db: Db, { first, last }: Span): Promise<Instants> => {
  const zone = await analyticsTimeZone(db)
  return { from: startOfDay(first, zone), before: startOfDay(nextCalendarDate(last), zone) }
}

/** How much is read in one question, for which a sale waits. */
const STRETCH_DAYS = 10

/** Reads the days a stretch at a time: whoever sums up adds the parts. */
export const inStretches = async <R>(
  db: Db,
  { first, last }: Span,
  read: (instants: Instants) => Promise<R[]>,
): Promise<R[]> => {
  const stretches: Instants[] = []
  for (let from = first; from <= last; from = addCalendarDays(from, STRETCH_DAYS)) {
    const to = addCalendarDays(from, STRETCH_DAYS - 1)
    stretches.push(await instantsOf(db, { first: from, last: to < last ? to : last }))
  }
  return inTurns(stretches, 1, ([stretch]) => read(stretch!))
}
