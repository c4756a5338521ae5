import type { Family } from './family.ts'

export const voiding = {
  'void.title': 'Void {receiptNumber}',
  'void.summaryTotal': 'Sale total',
  'void.summaryCash': 'Cash to hand back',
  'void.summaryCredit': 'On credit',
  'void.summaryLines': 'Lines',
  'void.confirm': 'Void {receiptNumber}',
} as const satisfies Family<'void'>
