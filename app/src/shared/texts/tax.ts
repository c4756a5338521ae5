import type { Family } from './family.ts'

export const tax = {
  'tax.levy.vat': 'VAT',
  'tax.levy.nhil': 'NHIL',
  'tax.levy.getfund': 'GETFund',
} as const satisfies Family<'tax'>
