import type { Family } from './family.ts'

export const pharmacyAdded = {
  'pharmacyAdded.intro':
    'It’s added to {business}, with its own stock, staff and records. Set up this PC as its first PC, then choose your counter PIN.',
  'pharmacyAdded.setUp': 'Set up this PC for {pharmacy}',
} as const satisfies Family<'pharmacyAdded'>
