import type { Family } from './family.ts'

export const stock = {
  'stock.notYetCounted': 'Not yet counted',
} as const satisfies Family<'stock'>
