import type { Family } from './family.ts'

export const adjust = {
  'adjust.title': 'Adjust {name}’s balance',
  'adjust.intro': '{name} owes {balance}. A manager approves the change, with a reason.',
  'adjust.introInFavour': '{name} has {balance} in their favour. A manager approves the change, with a reason.',
  'adjust.direction': 'Change',
  'adjust.down': 'Owes less',
  'adjust.up': 'Owes more',
  'adjust.amount': 'By how much',
  'adjust.cancel': 'Cancel',
  'adjust.next': 'Next',
  'adjust.amountNeeded': 'Type the amount, like 20.',
  'adjust.tooMuch': '{name} owes only {balance}.',
  'adjust.summaryAmount': 'Change',
  'adjust.summaryAfter': 'Will owe',
  'adjust.confirm': 'Approve adjustment',
} as const satisfies Family<'adjust'>
