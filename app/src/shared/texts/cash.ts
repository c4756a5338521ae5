import type { Family } from './family.ts'

export const cash = {
  'cash.title': 'Cash',
  'cash.methodKey': 'F1',
  'cash.completeKeys': 'Enter',
} as const satisfies Family<'cash'>
