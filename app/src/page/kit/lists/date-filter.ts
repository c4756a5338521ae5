/** The days that a list covers. */
import { addCalendarDays } from '@corvessa/domain-core/rules'

export const DATE_PRESETS = ['any', 'today', 'yesterday', 'last7', 'last30', 'thisMonth', 'custom'] as const
export type DatePreset = (typeof DATE_PRESETS)[number]

/** `from` and `to` count only for "custom"; an empty one is no bound. */
export interface DateFilter {
  preset: DatePreset
  from: string
  to: string
}

export const dateFilterOf = (preset: DatePreset): DateFilter => ({ preset, from: '', to: '' })

/** The first and last day, as list queries take them. A side without a bound is left out. */
export const dateRangeOf = ({ preset, from, to }: DateFilter, today: string): { from?: string; to?: string } => {
  const yesterday = addCalendarDays(today, -1)
  switch (preset) {
    case 'any':
      return {}
    case 'today':
      return { from: today, to: today }
    case 'yesterday':
      return { from: yesterday, to: yesterday }
    case 'last7':
      return { from: addCalendarDays(today, -6), to: today }
    case 'last30':
      return { from: addCalendarDays(today, -29), to: today }
    case 'thisMonth':
      return { from: `${today.slice(0, 7)}-01`, to: today }
    case 'custom':
      return { ...(from && { from }), ...(to && { to }) }
  }
}

/** "Pick days" without a day is the same as "Any time". */
export const sameDays = (one: DateFilter, other: DateFilter): boolean => {
  const named = ({ preset, from, to }: DateFilter) => (preset === 'custom' && !from && !to ? 'any' : preset)
  return named(one) === named(other) && one.from === other.from && one.to === other.to
}
