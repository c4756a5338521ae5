/**
 * Every figure about days is counted in calendar days of one time zone. The zone is kept with the records: if the program comes
 * with another one, all projections are worked out anew.
 */
import { remembered } from '../database/remembered.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { readMeta } from '../log/core-meta.ts'
import { calendarDateIn } from '../vocabulary/calendar.ts'

export const ANALYTICS_TIME_ZONE_META = 'analyticsTimeZone'

export const analyticsTimeZone = async (db: Db): Promise<string> =>
  (await readMeta(db, ANALYTICS_TIME_ZONE_META)) ?? 'UTC'

/** A broken clock may show any time. Days are kept within years of four digits, since they are sorted as texts. */
const FIRST_INSTANT = Date.UTC(1000, 0, 2)
const LAST_INSTANT = Date.UTC(9999, 11, 30)

const zoneHere = remembered(() => 'zone', analyticsTimeZone)
const cutters = new Map<string, (instant: number) => string>()

export const analyticsDayOf = async (trx: Transaction, instant: number): Promise<string> => {
  const zone = await zoneHere(trx, undefined)
  const cutter = cutters.get(zone) ?? analyticsDaysIn(zone)
  cutters.set(zone, cutter)
  return cutter(instant)
}

/** Answers a function that tells the day of an instant. */
export const analyticsDaysIn = (zone: string): ((instant: number) => string) => {
  const dayOf = calendarDateIn(zone)
  return instant => dayOf(Math.min(Math.max(instant, FIRST_INSTANT), LAST_INSTANT))
}
