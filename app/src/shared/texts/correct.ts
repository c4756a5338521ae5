import type { Family } from './family.ts'

export const correct = {
  'correct.title': 'Correct a batch: {name}',
  'correct.intro':
    'Fix a batch number or expiry that was entered wrongly. A manager approves it, and the change is kept with the earlier ones.',
  'correct.number': 'Batch number',
  'correct.expiryMonth': 'Expiry (month and year)',
  'correct.history': 'Earlier changes',
  'correct.history.number': 'Number {from} → {to}',
  'correct.history.expiry': 'Expiry {from} → {to}',
  'correct.history.approved': 'Asked by {by}, approved by {approver}',
  'correct.history.by': 'Added by {by}',
  'correct.next': 'Next',
  'correct.problem.noNumber': 'A batch number can’t be taken away.',
  'correct.problem.noExpiry': 'An expiry can’t be taken away.',
  'correct.problem.badExpiry': 'Type the expiry’s month and year, like 03/2027.',
  'correct.problem.unchanged': 'Change the batch number or the expiry first.',
  'correct.approveTitle': 'Correct a batch of {name}',
  'correct.confirm': 'Correct the batch',
  'correct.change': '{from} → {to}',
  'correct.expiry': 'Expiry',
  'correct.product': 'Product',
  'correct.done': 'Corrected batch {batch} of {name}.',
} as const satisfies Family<'correct'>
