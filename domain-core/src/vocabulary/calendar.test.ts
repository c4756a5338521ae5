/*
 * Pins down what counts as a calendar date, how days are counted between dates, and how instants
 * turn into local dates and times. The first tests work on dates as text, without a time zone. The
 * later ones check the time zone functions against each other around midnight and over a change of
 * clocks.
 */
import { expect, test } from 'vitest'
import {
  addCalendarDays,
  calendarDateAt,
  calendarDateIn,
  dayOfWeek,
  daysBetween,
  isCalendarDate,
  isExpired,
  offsetAt,
  startOfDay,
  timeOfDayAt,
} from './calendar.ts'

// The years run from 0100 to 9999. A missing zero, a blank or a line break at the end is enough to
// fail, and so is a number.
test.each([
  ['2024-02-29', true],
  ['0100-01-01', true],
  ['9999-12-31', true],
  ['2023-02-29', false],
  ['2024-13-01', false],
  ['2024-04-31', false],
  ['2024-1-05', false],
  ['2024-01-05 ', false],
  ['2024-01-05\n', false],
  ['0099-12-31', false],
  [20240105, false],
])('%j is a calendar date: %s', (value, expected) => {
  expect(isCalendarDate(value)).toBe(expected)
})

test('days are reckoned over leap days, months and years', () => {
  expect(addCalendarDays('2024-02-28', 1)).toBe('2024-02-29')
  expect(addCalendarDays('2024-03-01', -1)).toBe('2024-02-29')
  expect(addCalendarDays('2023-12-31', 1)).toBe('2024-01-01')
  // 31 days of January and 29 of February make 60.
  expect(daysBetween('2024-01-01', '2024-03-01')).toBe(60)
  expect(daysBetween('2024-03-01', '2024-01-01')).toBe(-60)
  expect(dayOfWeek('2024-01-01')).toBe(1)
})

test('a batch is expired from the day after its expiry', () => {
  expect(isExpired('2024-05-31', '2024-05-31')).toBe(false)
  expect(isExpired('2024-05-31', '2024-06-01')).toBe(true)
  expect(isExpired(null, '2024-06-01')).toBe(false)
})

const newYear = Date.UTC(2024, 0, 1)
const hour = 3_600_000

// A zone ahead of UTC starts its day earlier, so its start is New Year less the offset. New York's
// day of 10 March starts at 05:00 UTC and the next at 04:00, so that day has 23 hours.
test.each([
  ['Africa/Accra', '2024-01-01', newYear, 0],
  ['Africa/Lagos', '2024-01-01', newYear - hour, hour],
  ['Asia/Kolkata', '2024-01-01', newYear - 5.5 * hour, 5.5 * hour],
  ['New York when its clocks go forward', '2024-03-10', Date.UTC(2024, 2, 10, 5), -5 * hour],
  ['New York the day after', '2024-03-11', Date.UTC(2024, 2, 11, 4), -4 * hour],
])('the day starts at its own midnight: %s', (place, date, start, offset) => {
  const timeZone = place.startsWith('New York') ? 'America/New_York' : place
  expect(startOfDay(date, timeZone)).toBe(start)
  // The extra 999 milliseconds must not show in the offset.
  expect(offsetAt(start + 999, timeZone)).toBe(offset)
  expect([calendarDateAt(start, timeZone), timeOfDayAt(start, timeZone)]).toEqual([date, '00:00'])
  // One millisecond earlier it is still the day before, at 23:59.
  expect([calendarDateAt(start - 1, timeZone), timeOfDayAt(start - 1, timeZone)]).toEqual([
    addCalendarDays(date, -1),
    '23:59',
  ])
})

test('one reading after another gives the same dates, also on the day the clocks change', () => {
  // One reader is kept for all the instants, so anything it holds on to from one reading must not
  // spoil the next.
  const dateOf = calendarDateIn('America/New_York')
  for (let instant = Date.UTC(2024, 2, 9); instant < Date.UTC(2024, 2, 12); instant += hour / 2) {
    expect(dateOf(instant)).toBe(calendarDateAt(instant, 'America/New_York'))
  }
})
