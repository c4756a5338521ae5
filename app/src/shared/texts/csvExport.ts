import type { Family } from './family.ts'

export const csvExport = {
  'csvExport.dialog.files': 'CSV files',
  'csvExport.dialog.save': 'Save as a CSV file',
} as const satisfies Family<'csvExport'>
