import type { Family } from './family.ts'

export const check = {
  'check.title': 'Expiry Check: {name}',
  'check.intro': 'Count only batch {batch} (expires {date}) on the shelf: look for its number on each pack.',
  'check.back': 'Back',
  'check.record': 'Record the check',
  'check.result.matches': 'Batch {batch} matches what is on record.',
  'check.result.soldBefore':
    'Batch {batch} holds less than on record: {units} had been sold before a delivery was recorded.',
  'check.result.movedOnto': 'Batch {batch} holds {units} more than on record: moved from the product’s other batches.',
  'check.result.movedOff': 'Batch {batch} holds {units} less than on record: moved onto the batch sold first.',
  'check.result.found': '{units} more than any batch had on record: stock on record went up, and the owner is told.',
  'check.result.short': '{units} fewer than on record: stock on record went down, and the owner is told.',
} as const satisfies Family<'check'>
