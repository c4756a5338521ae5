import type { Family } from './family.ts'

export const csvExport = {
  'csvExport.dialog.files': 'CSV files',
  'csvExport.dialog.save': 'Save as a CSV file',
  'csvExport.saving': 'Saving…',
  'csvExport.saved': 'Saved {count} rows as a CSV file.',
  'csvExport.failed': 'The file couldn’t be saved there. Try another folder.',
} as const satisfies Family<'csvExport'>
