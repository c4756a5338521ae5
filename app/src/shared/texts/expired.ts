import type { Family } from './family.ts'

export const expired = {
  'expired.quantity': '{quantity} {baseUnit}',
} as const satisfies Family<'expired'>
