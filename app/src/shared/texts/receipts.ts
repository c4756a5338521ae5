import type { Family } from './family.ts'

export const receipts = {
  'receipts.title': 'Receipts',
  'receipts.intro': 'Find a Sale or a Return and print its receipt again. A copy prints the same receipt, marked COPY.',
  'receipts.view': 'Receipts of',
  'receipts.viewSales': 'Sales',
  'receipts.viewReturns': 'Returns',
  'receipts.pick': 'Pick a Sale to see its receipt.',
  'receipts.reading': 'Reading the receipt…',
  'receipts.copyNote': 'Prints marked COPY',
  'receipts.voided': 'Voided since. A copy says so.',
  'receipts.printed': 'Copy printed',
  'receipts.previewLabel': 'Receipt {number}, as it prints',
  'receipts.previewCaption': 'As it prints on {paper} paper, {columns} characters across.',
  'receipts.previewKicks': 'The cash drawer opens first.',
} as const satisfies Family<'receipts'>
