/**
 * Instants and calendar days. An instant is in milliseconds on the corrected clock. A day is the text "YYYY-MM-DD", which sorts
 * by date, in the pharmacy's own time zone. Only the day and time of an instant and the start of a day depend on the zone;
 * adding and comparing days doesn't.
 */

const DAY_MS = 86_400_000

const DATE = /^\d{4}-\d{2}-\d{2}$/

const utcMidnight = (date: string): number => {
  const [year = Number.NaN, month = Number.NaN, day] = date.split('-').map(Number)
  return Date.UTC(year, month - 1, day)
}

const padded = (value: number, digits: number): string => String(value).padStart(digits, '0')

export const dateOfUtc = (instant: number): string => {
  const date = new Date(instant)
  return `${padded(date.getUTCFullYear(), 4)}-${padded(date.getUTCMonth() + 1, 2)}-${padded(date.getUTCDate(), 2)}`
}

/** Refuses years before 0100, which JavaScript takes for years of the twentieth century. */
export const isCalendarDate = (value: unknown): value is string =>
  typeof value === 'string' && DATE.test(value) && dateOfUtc(utcMidnight(value)) === value

export const addCalendarDays = (date: string, days: number): string => dateOfUtc(utcMidnight(date) + days * DAY_MS)

/** The last day of a month, which is told by its name, "2028-02", or by one of its days. */
export const lastOfMonth = (month: string): string => {
  const [year = 0, number = 0] = month.split('-').map(Number)
  return dateOfUtc(Date.UTC(year, number, 0))
}

export const nextCalendarDate = (date: string): string => addCalendarDays(date, 1)

export const daysBetween = (from: string, to: string): number =>
  Math.round((utcMidnight(to) - utcMidnight(from)) / DAY_MS)

/** 0 for Sunday to 6 for Saturday. */
export const dayOfWeek = (date: string): number => new Date(utcMidnight(date)).getUTCDay()

/** A batch may still be sold on the day it expires; one without an expiry never expires. */
export const isExpired = (expiry: string | null, today: string): boolean => expiry !== null && expiry < today

/** Making a formatter costs as much as thirty readings, so each zone keeps its own. */
const formatters = new Map<string, Intl.DateTimeFormat>()

const formatterOf = (timeZone: string): Intl.DateTimeFormat => {
  const kept = formatters.get(timeZone)
  if (kept) return kept
  const made = new Intl.DateTimeFormat('en-US', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  })
  formatters.set(timeZone, made)
  return made
}

/** What the zone's clocks show: month, day, year, hour, minute and second. */
const wallClock = (instant: number, timeZone: string): string[] =>
  formatterOf(timeZone).format(instant).match(/\d+/g) ?? []

/**
 * For many instants, such as those of the whole log. Asks the zone once for each UTC day, and for each instant only on a day on
 * which the clocks change.
 */
export const calendarDateIn = (timeZone: string): ((instant: number) => string) => {
  let askedFor = Number.NaN
  let offset: number | null = null
  return instant => {
    const utcDay = Math.floor(instant / DAY_MS)
    if (utcDay !== askedFor) {
      const atStart = offsetAt(utcDay * DAY_MS, timeZone)
      offset = atStart === offsetAt((utcDay + 1) * DAY_MS, timeZone) ? atStart : null
      askedFor = utcDay
    }
    return dateOfUtc(instant + (offset ?? offsetAt(instant, timeZone)))
  }
}

export const calendarDateAt = (instant: number, timeZone: string): string =>
  dateOfUtc(instant + offsetAt(instant, timeZone))

export const timeOfDayAt = (instant: number, timeZone: string): string => {
  const [, , , hour = '00', minute = '00'] = wallClock(instant, timeZone)
  return `${hour}:${minute}`
}

/** The zone's offset from UTC at the instant, in milliseconds, positive east of Greenwich. */
export const offsetAt = (instant: number, timeZone: string): number => {
  const [month = 0, day, year = 0, hour, minute, second] = wallClock(instant, timeZone).map(Number)
  return Date.UTC(year, month - 1, day, hour, minute, second) - Math.floor(instant / 1000) * 1000
}

/** Reads the offset twice, in case the clocks change on that day: the second one is the offset at the day's own midnight. */
export const startOfDay = (date: string, timeZone: string): number => {
  const midnight = utcMidnight(date)
  const guess = midnight - offsetAt(midnight, timeZone)
  return midnight - offsetAt(guess, timeZone)
}
