import type { Family } from './family.ts'

export const pay = {
  'pay.title': 'Payment',
  'pay.splitLink': 'Split the payment',
  'pay.splitKeys': 'F5',
} as const satisfies Family<'pay'>
