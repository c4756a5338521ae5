import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { onEachSecond } from './clock.ts'
import { CURRENCY } from './country.ts'
import { formatCount, formatDay, formatDayAt, formatMonth, formatTime } from './days.ts'
import { errorMessage, labelOf } from './labels.ts'
import { formatLocalMoney, parseMoney, percent } from './money.ts'
import { dayFromTyped, lastDayFromTyped, typedDayOf } from './typed-days.ts'
import { monthFromTyped, typedFromMonth } from './typed-months.ts'

test.each([
  [0, 'GHS 0.00'],
  [-5, 'GHS -0.05'],
  [123456, 'GHS 1,234.56'],
  [-123456789, 'GHS -1,234,567.89'],
])('the amount %i reads %s', (amount, text) => {
  expect(formatLocalMoney(amount)).toBe(text)
})

test.each([
  ['12', 1200],
  [' 12. ', 1200],
  ['0.5', 50],
  ['90071992547409.91', Number.MAX_SAFE_INTEGER],
  ['90071992547409.92', null],
  ['1,200', null],
  ['-5', null],
  ['.5', null],
  ['1.005', null],
  ['', null],
])('"%s" is typed for %s', (text, amount) => {
  expect(parseMoney(text, CURRENCY)).toBe(amount)
})

test('rates, counts, days and times read as people write them', () => {
  expect([1500, 250, 1].map(percent)).toEqual(['15%', '2.5%', '0.01%'])
  expect(formatCount(1234)).toBe('1,234')
  expect(['2026-10-05', '2026-09-05'].map(formatDay)).toEqual(['5 Oct 2026', '5 Sept 2026'])
  expect(formatMonth('2026-10')).toBe('Oct 2026')
  expect(formatTime(Date.UTC(2026, 9, 5, 0, 5), 'Africa/Accra')).toBe('00:05')
  expect(formatTime(Date.UTC(2026, 9, 5, 0, 5), 'Africa/Lagos')).toBe('01:05')
  expect(['', '2026-10', 'soon'].map(formatDay)).toEqual(['', '2026-10', 'soon'])
  expect(formatMonth('2026')).toBe('2026')
})

test.each([Number.MAX_SAFE_INTEGER, -1, Number.NaN])('a broken PC’s time %d is told as unknown', instant => {
  expect(formatDayAt(instant, 'Africa/Accra')).toBe('Unknown time')
  expect(formatTime(instant, 'Africa/Accra')).toBe('Unknown time')
})

test('what has no text of its own shows what it has', () => {
  expect(labelOf('nav.tab', 'sale')).toBe('Sale')
  expect(labelOf('nav.tab', 'later')).toBe('later')
  expect(errorMessage('notPermitted')).toBe('You don’t have permission to do that.')
  expect(errorMessage('internal', 'error.tillOther')).toBe('That couldn’t be saved. Please try again.')
})

beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_400 }))
afterEach(() => void vi.useRealTimers())

test('one timer serves every live time, on the second, and none runs without one', () => {
  const heard: number[] = []
  const stops = [onEachSecond(() => heard.push(Date.now())), onEachSecond(() => {})]
  expect(vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(2000)
  expect(heard).toEqual([1_700_000_001_000, 1_700_000_002_000])
  for (const stop of stops) stop()
  expect(vi.getTimerCount()).toBe(0)
})

test.each([
  ['03/2027', '2027-03'],
  [' 3 / 27 ', '2027-03'],
  ['032027', '2027-03'],
  ['2027.3', '2027-03'],
  ['13/2027', null],
  ['0/2027', null],
  ['12/2200', null],
  ['03/027', null],
  ['', null],
])('"%s" on a pack is the month %s', (text, month) => {
  expect(monthFromTyped(text)).toBe(month)
  if (month) expect(monthFromTyped(typedFromMonth(month))).toBe(month)
})

test.each([
  ['31122028', '31/12/2028', '2028-12-31'],
  ['032028', '03/2028', '2028-03-31'],
  ['0228', '02/28', '2028-02-29'],
  ['3/', '03', ''],
  // A day may follow, or the rest of a year.
  ['0312', '03/12', ''],
  ['0320', '03/20', ''],
  ['1328', '13/28', ''],
  // Whoever puts the month first is not given another year.
  ['03202028', '03/20/2028', ''],
])('"%s" in the box for an expiry reads %s, and is the day "%s"', (typed, shown, day) => {
  expect(typedDayOf(typed)).toBe(shown)
  expect(dayFromTyped(shown) || lastDayFromTyped(shown)).toBe(day)
})
