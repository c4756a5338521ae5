import type { Family } from './family.ts'

export const openingImport = {
  'import.dialog.workbooks': 'Excel workbooks',
  'import.dialog.open': 'Import opening stock',
  'import.dialog.save': 'Save the Corvessa template',
} as const satisfies Family<'import'>
