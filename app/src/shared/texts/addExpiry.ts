import type { Family } from './family.ts'

export const addExpiry = {
  'addExpiry.pick': 'Type the month and year printed on the pack, like 03/2027.',
  'addExpiry.title': 'Add the expiry: {name}',
  'addExpiry.intro':
    'Batch {batch}. The month and year printed on the pack is enough: it is read as the month’s last day.',
  'addExpiry.month': 'Expiry (month and year)',
  'addExpiry.save': 'Save the expiry',
} as const satisfies Family<'addExpiry'>
