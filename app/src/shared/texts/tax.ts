import type { Family } from './family.ts'

export const tax = {
  'tax.intro':
    'Sales made while the Pharmacy was VAT-registered, day by day: each day is its Sales less their Returns.',
  'tax.saveSales': 'Save taxable sales',
  'tax.saveDays': 'Save daily totals',
  'tax.range': '{from} to {to}',
  'tax.returns': '{count} returned',
  'tax.none': 'No taxable Sales on these days.',
  'tax.levy.vat': 'VAT',
  'tax.levy.nhil': 'NHIL',
  'tax.levy.getfund': 'GETFund',
} as const satisfies Family<'tax'>
