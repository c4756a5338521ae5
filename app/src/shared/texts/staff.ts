import type { Family } from './family.ts'

export const staff = {
  'staff.owner': 'Owner',
} as const satisfies Family<'staff'>
