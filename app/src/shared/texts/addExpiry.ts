import type { Family } from './family.ts'

export const addExpiry = {
  'addExpiry.pick': 'Type the month and year printed on the pack, like 03/2027.',
} as const satisfies Family<'addExpiry'>
