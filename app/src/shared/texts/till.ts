import type { Family } from './family.ts'

export const till = {
  'till.keypad': 'Number keys',
  'till.point': 'Point',
  'till.amountPlaceholder': '0.00',
  'till.delete': 'Delete',
} as const satisfies Family<'till'>
