import type { Family } from './family.ts'

export const payout = {
  'payout.title': 'Cash payout',
  'payout.intro': 'How much cash is leaving the drawer?',
  'payout.amount': 'Amount',
  'payout.cancel': 'Cancel',
  'payout.next': 'Next: approval',
  'payout.amountNeeded': 'Type the amount paid out.',
  'payout.summaryAmount': 'Paying out',
  'payout.confirm': 'Pay out {amount}',
} as const satisfies Family<'payout'>
