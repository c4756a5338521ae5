import type { Family } from './family.ts'

export const recovery = {
  'recovery.dialog.files': 'Corvessa data',
  'recovery.dialog.backup': 'Load a backup',
  'recovery.dialog.disk': 'Pick the old PC’s pharmacy.db',
  'recovery.refused.diskFull':
    'This PC’s disk is full. What was brought back so far is kept: free some space, then bring back the rest.',
} as const satisfies Family<'recovery'>
