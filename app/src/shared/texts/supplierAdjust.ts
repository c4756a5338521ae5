import type { Family } from './family.ts'

export const supplierAdjust = {
  'supplierAdjust.down': 'Owed less',
  'supplierAdjust.up': 'Owed more',
  'supplierAdjust.tooMuch': '{name} is owed only {balance}.',
} as const satisfies Family<'supplierAdjust'>
