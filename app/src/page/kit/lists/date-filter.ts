/** The days that a list covers. */
import { addCalendarDays } from '@corvessa/domain-core/rules'

export const DATE_PRESETS = ['any', 'today', 'yesterday', 'last7', 'last30', 'thisMonth', 'custom'] as const

/** The days are used by "custom" alone; an empty one is open. */
export interface DateFilter {
  preset: (typeof DATE_PRESETS)[number]
  from: string
  to: string
}

export const DATE_FILTER_DEFAULT: DateFilter = { preset: 'any', from: '', to: '' }

/** The first and last day, as list queries take them; no bound is left out. */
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

export const dateFilterIsSet = ({ preset, from, to }: DateFilter): boolean =>
  preset === 'custom' ? from !== '' || to !== '' : preset !== 'any'
