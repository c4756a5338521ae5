import type { Family } from './family.ts'

export const momo = {
  'momo.title': 'MoMo',
  'momo.keys': 'F2',
} as const satisfies Family<'momo'>
