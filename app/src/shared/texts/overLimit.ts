import type { Family } from './family.ts'

export const overLimit = {
  'overLimit.title': 'Go over {name}’s credit limit',
  'overLimit.summaryOver': 'Over the limit by',
  'overLimit.summaryAmount': 'This Sale on credit',
  'overLimit.summaryOwes': 'Owes now',
  'overLimit.summaryLimit': 'Credit limit',
  'overLimit.confirm': 'Approve and complete',
} as const satisfies Family<'overLimit'>
