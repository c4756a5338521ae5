import type { Family } from './family.ts'

export const taxCategory = {
  'taxCategory.exemptPharmaceutical': 'Exempt pharmaceutical',
  'taxCategory.standard': 'Standard-rated',
} as const satisfies Family<'taxCategory'>
