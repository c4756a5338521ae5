import type { Family } from './family.ts'

export const repayment = {
  'repayment.title': 'Repayment from {name}',
  'repayment.intro': '{name} owes {balance}.',
  'repayment.method': 'Paid by',
  'repayment.amount': 'Amount paid',
  'repayment.amountPlaceholder': 'Blank = all {amount}',
  'repayment.reference': 'MoMo Reference',
  'repayment.referencePlaceholder': 'Transaction ID from the SMS',
  'repayment.cancel': 'Cancel',
  'repayment.confirm': 'Take {amount}',
  'repayment.tooMuch': 'That’s more than {name} owes ({balance}).',
  'repayment.amountNeeded': 'Type the amount paid, like 50.',
} as const satisfies Family<'repayment'>
