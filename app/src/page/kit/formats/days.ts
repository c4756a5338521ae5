/**
 * Days, times and counts as people read them. A calendar day never passes through a time zone; an instant is shown in
 * the zone that the caller names, which is the pharmacy's, whatever the PC is set to.
 */
import { calendarDateAt } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'

/** Formatters are costly to make and are asked for in every row of long lists: each is made once. */
const madeOnce = <Formatter>(make: (locale: string, timeZone: string) => Formatter) => {
  const made = new Map<string, Formatter>()
  return (timeZone = ''): Formatter => {
    const locale = t('date.locale')
    const key = `${locale}|${timeZone}`
    const kept = made.get(key) ?? make(locale, timeZone)
    made.set(key, kept)
    return kept
  }
}

const dayFormatter = madeOnce(
  locale => new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' }),
)
const monthFormatter = madeOnce(
  locale => new Intl.DateTimeFormat(locale, { month: 'short', year: 'numeric', timeZone: 'UTC' }),
)
const timeFormatter = madeOnce(
  (locale, timeZone) =>
    new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23', timeZone }),
)
const countFormatter = madeOnce(locale => new Intl.NumberFormat(locale))

/** "2026-10-05" as "5 Oct 2026"; a text that is no day stays as it is. */
export const formatDay = (day: string): string => {
  const [year, month, date] = day.split('-').map(Number)
  return year && month && date ? dayFormatter().format(Date.UTC(year, month - 1, date)) : day
}

/** "2026-10" as "Oct 2026". */
export const formatMonth = (text: string): string => {
  const [year, month] = text.split('-').map(Number)
  return year && month ? monthFormatter().format(Date.UTC(year, month - 1)) : text
}

/** The end of the year 9999. */
const LAST_INSTANT = Date.UTC(10_000, 0) - 1

/** A broken PC may have recorded any number as its time, and many are no date that can be written. */
const isWritable = (instant: number): boolean => instant >= 0 && instant <= LAST_INSTANT

/** The day of an instant. */
export const formatDayAt = (instant: number, timeZone: string): string =>
  isWritable(instant) ? formatDay(calendarDateAt(instant, timeZone)) : t('date.unknownTime')

/** Hours and minutes of an instant, on the 24-hour clock. */
export const formatTime = (instant: number, timeZone: string): string =>
  isWritable(instant) ? timeFormatter(timeZone).format(instant) : t('date.unknownTime')

/**
 * Day and time of an instant; null when a broken PC recorded no possible time, for texts with words of their own for that.
 */
export const dateAndTimeAt = (instant: number, timeZone: string): { date: string; time: string } | null =>
  isWritable(instant) ? { date: formatDayAt(instant, timeZone), time: formatTime(instant, timeZone) } : null

export const formatCount = (count: number): string => countFormatter().format(count)
