import type { Family } from './family.ts'

export const stock = {
  'stock.notYetCounted': 'Not yet counted',
  'stock.failed': 'That couldn’t be recorded. Please try again.',
} as const satisfies Family<'stock'>
