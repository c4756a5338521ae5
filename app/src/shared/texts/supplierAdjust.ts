import type { Family } from './family.ts'

export const supplierAdjust = {
  'supplierAdjust.down': 'Owed less',
  'supplierAdjust.up': 'Owed more',
  'supplierAdjust.tooMuch': '{name} is owed only {balance}.',
  'supplierAdjust.intro': 'The Pharmacy owes {name} {balance}. A manager approves the change, with a reason.',
  'supplierAdjust.introNone':
    'Nothing is owed to {name} yet. To start with what was owed before Corvessa, add it as an opening balance; a manager approves it.',
  'supplierAdjust.title': 'Adjust {name}’s balance',
  'supplierAdjust.done': 'Adjusted {name}’s balance. Now owed {balance}.',
} as const satisfies Family<'supplierAdjust'>
