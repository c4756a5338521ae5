import type { Family } from './family.ts'

export const month = {
  'month.placeholder': 'MM/YYYY',
} as const satisfies Family<'month'>
