import type { Family } from './family.ts'

export const recovery = {
  'recovery.dialog.files': 'Corvessa data',
  'recovery.dialog.backup': 'Load a backup',
  'recovery.dialog.disk': 'Pick the old PC’s pharmacy.db',
} as const satisfies Family<'recovery'>
