import type { Family } from './family.ts'

export const pharmacy = {
  'pharmacy.label': '{name}, {town}',
  'pharmacy.labelArea': '{name}, {town}, {area}',
} as const satisfies Family<'pharmacy'>
