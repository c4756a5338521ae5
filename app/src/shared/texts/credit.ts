import type { Family } from './family.ts'

export const credit = {
  'credit.title': 'Credit',
  'credit.keys': 'F3',
} as const satisfies Family<'credit'>
