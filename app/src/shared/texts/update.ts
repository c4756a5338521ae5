import type { Family } from './family.ts'

export const update = {
  'update.readyTitle': 'An update is ready',
  'update.restartingTitle': 'Updating Corvessa',
  'update.restartingBody': 'Corvessa closes and opens again in about a minute.',
  'update.restartingNow': 'Getting ready to restart…',
  'update.tillClosed': 'It installs when Corvessa closes, or restart now. That takes about a minute.',
  'update.tillOpen': 'It installs when Corvessa closes, once the till is closed.',
  'update.restart': 'Restart and update',
  'update.wait.tillOpen': 'Close the till first, then restart.',
  'update.wait.writing': 'Something was still being saved. Try again in a moment.',
  'update.wait.merging': 'Sales from another PC were still coming in. Try again in a moment.',
  'update.wait.recovering': 'Records are still being brought back. Try again once that’s done.',
  'update.wait.importing': 'The stock workbook is still being read in. Try again once that’s done.',
  'update.wait.failed': 'It couldn’t be installed last time. It’s tried again when Corvessa closes.',
  'update.wait.signedIn': 'Someone is signed in, so it installs when Corvessa closes.',
  'update.wait.backup':
    'The backup made before an update couldn’t be saved, so it waits. It’s tried again when Corvessa closes.',
} as const satisfies Family<'update'>
