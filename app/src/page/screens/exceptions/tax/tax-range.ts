import { addCalendarDays } from '@corvessa/domain-core/rules'
import { type DateFilter, dateRangeOf } from '../../../kit/lists/date-filter.ts'

/** Ten years, the most that the records add up in one go. */
const MOST_DAYS = 3660

/** The days that a filter covers, up to today. Of more than ten years, the last ten. */
export const taxRange = (filter: DateFilter, today: string): { from: string; to: string } => {
  const picked = dateRangeOf(filter, today)
  const to = picked.to !== undefined && picked.to < today ? picked.to : today
  const first = addCalendarDays(to, 1 - MOST_DAYS)
  const from = picked.from !== undefined && picked.from > first ? picked.from : first
  return from > to ? { from: to, to } : { from, to }
}
