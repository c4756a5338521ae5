/*
 * Checks taxRange against a fixed today, 2025-06-15, at both of its limits: no day after today,
 * and no more than 3660 days.
 */
import { expect, test } from 'vitest'
import { type DateFilter, dateFilterOf } from '../../../kit/lists/date-filter.ts'
import { taxRange } from './tax-range.ts'

/**
 * An empty string leaves that end of the range open.
 */
const picked = (from: string, to: string): DateFilter => ({ preset: 'custom', from, to })

// Both ends count: 3660 days up to 2025-06-14 begin 3659 days earlier, on 2015-06-08. A range that
// starts after today shrinks to today alone.
test.each<[string, DateFilter, string, string]>([
  ['this month', dateFilterOf('thisMonth'), '2025-06-01', '2025-06-15'],
  ['yesterday', dateFilterOf('yesterday'), '2025-06-14', '2025-06-14'],
  ['any time', dateFilterOf('any'), '2015-06-09', '2025-06-15'],
  ['up to a day to come', picked('2025-06-10', '2025-06-16'), '2025-06-10', '2025-06-15'],
  ['up to a day', picked('', '2025-06-14'), '2015-06-08', '2025-06-14'],
  ['more than ten years', picked('2009-01-01', '2025-06-14'), '2015-06-08', '2025-06-14'],
  ['from a day to come', picked('2025-07-01', ''), '2025-06-15', '2025-06-15'],
])('the tax of %s', (_, filter, from, to) => {
  expect(taxRange(filter, '2025-06-15')).toEqual({ from, to })
})
