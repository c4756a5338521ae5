import type { Family } from './family.ts'

export const backup = {
  'backup.tryConnect': 'Try to connect',
  'backup.connecting': 'Reaching Corvessa online…',
  'backup.reached': 'Reached Corvessa online.',
  'backup.notReached': 'Couldn’t reach Corvessa online. Sales are safe on this PC; try again when it’s online.',
  'backup.connectFailed': 'This PC couldn’t try just now. Try again in a moment.',
  'backup.dialog.files': 'Corvessa backups',
  'backup.dialog.save': 'Save a backup of this PC',
} as const satisfies Family<'backup'>
