import type { Family } from './family.ts'

export const missing = {
  'missing.col.product': 'Product',
  'missing.title': 'Missing Stock',
  'missing.intro':
    'Counted Stock Items with less than nothing on record: more was sold than Corvessa saw arrive. Look for a Delivery that wasn’t entered, then count the shelf.',
  'missing.search': 'Find Missing Stock',
  'missing.searchPlaceholder': 'Product name',
  'missing.none': 'Nothing is missing: every counted Stock Item has stock on record.',
  'missing.countOne': '1 Stock Item below zero',
  'missing.count': '{count} Stock Items below zero',
  'missing.col.onRecord': 'On record',
  'missing.countIt': 'Count it',
  'missing.countItFor': 'Count {name} in a Stock Count',
  'missing.sort.most': 'Most missing first',
  'missing.sort.name': 'By name',
} as const satisfies Family<'missing'>
