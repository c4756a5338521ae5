import type { Family } from './family.ts'

export const taxExport = {
  'taxExport.column.kind': 'Kind',
  'taxExport.column.number': 'Number',
  'taxExport.column.forReceipt': 'For receipt',
  'taxExport.column.date': 'Date',
  'taxExport.column.time': 'Time',
  'taxExport.column.buyer': 'Buyer',
  'taxExport.column.buyerTin': 'Buyer TIN',
  'taxExport.column.taxable': 'Taxable (tax included)',
  'taxExport.column.beforeTax': 'Before tax',
  'taxExport.column.tax': 'Tax',
  'taxExport.column.exempt': 'Exempt',
  'taxExport.column.sales': 'Sales',
  'taxExport.column.returns': 'Returns',
  'taxExport.kind.sale': 'Sale',
  'taxExport.kind.return': 'Return',
  'taxExport.fileName.documents': 'Taxable sales {from} to {to}.csv',
  'taxExport.fileName.days': 'Daily tax totals {from} to {to}.csv',
} as const satisfies Family<'taxExport'>
