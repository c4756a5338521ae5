import type { Family } from './family.ts'

export const dispensing = {
  'dispensing.title': 'Dispensing',
  'dispensing.viewDuty': 'Duty Periods',
  'dispensing.when': '{date} {time}',
  'dispensing.order.newest': 'Newest first',
  'dispensing.order.oldest': 'Oldest first',
} as const satisfies Family<'dispensing'>
