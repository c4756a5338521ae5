/**
 * Every figure about days is counted in calendar days of one time zone. It is kept beside the records, so that a
 * program with another one works them all out anew.
 */
import { remembered } from '../database/remembered.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { readMeta } from '../log/core-meta.ts'
import { calendarDateIn } from '../vocabulary/calendar.ts'

export const ANALYTICS_TIME_ZONE_META = 'analyticsTimeZone'

export const analyticsTimeZone = async (db: Db): Promise<string> =>
  (await readMeta(db, ANALYTICS_TIME_ZONE_META)) ?? 'UTC'

/** A broken clock may say anything; a year of four digits sorts as a text. */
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

/** The day of each of many instants. */
export const analyticsDaysIn = (zone: string): ((instant: number) => string) => {
  const dayOf = calendarDateIn(zone)
  return instant => dayOf(Math.min(Math.max(instant, FIRST_INSTANT), LAST_INSTANT))
}
