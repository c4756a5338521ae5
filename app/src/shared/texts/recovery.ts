import type { Family } from './family.ts'

export const recovery = {
  'recovery.title': 'Bring back unsent sales',
  'recovery.intro':
    'Bring back sales a PC never sent: from a backup file, or from the drive of a PC that stopped working. Each change is checked first. This PC keeps what it doesn’t have yet and sends it on, still signed by the PC that made it.',
  'recovery.backup': 'Load a backup',
  'recovery.backupWhat': 'A .corvessa-backup file exported from any PC of this pharmacy.',
  'recovery.backupGo': 'Load a backup…',
  'recovery.disk': 'Read an old PC’s drive',
  'recovery.diskWhat':
    'Plug its drive into this PC, then pick pharmacy.db in Users › its user › AppData › Roaming › Corvessa.',
  'recovery.diskGo': 'Read its drive…',
  'recovery.dialog.files': 'Corvessa data',
  'recovery.dialog.backup': 'Load a backup',
  'recovery.dialog.disk': 'Pick the old PC’s pharmacy.db',
  'recovery.readingBackup': 'Reading the backup',
  'recovery.readingDisk': 'Reading the old PC’s drive',
  'recovery.progress': '{read} of {total} changes',
  'recovery.progressNoTotal': '{read} changes',
  'recovery.sellingGoesOn': 'Selling carries on meanwhile. You can leave this screen.',
  'recovery.notNow': 'Changes can’t be brought back on this PC just now. Sign in as an Owner and try again.',
  'recovery.from.backup': 'the backup',
  'recovery.from.disk': 'the old PC’s drive',
  'recovery.from.pcDisk': '{name}’s drive',
  'recovery.partlyDisk': 'Part of {from} couldn’t be read. What could be is kept and sent on; the rest was left out.',
  'recovery.partlyBackup':
    'Part of the backup couldn’t be read. What could be is kept and sent on; the rest was left out. Try another copy.',
  'recovery.nothingNew': 'Nothing new in {from}: this PC already had all {count} changes.',
  'recovery.addedOne': '1 change brought back from {from}.',
  'recovery.added': '{count} changes brought back from {from}.',
  'recovery.held': '{count} were already here.',
  'recovery.unknownOne': '1 change is from a PC this PC doesn’t know yet. Bring it back again once it has been online.',
  'recovery.unknown':
    '{count} changes are from PCs this PC doesn’t know yet. Bring them back again once it has been online.',
  'recovery.keptOutOne': '1 change didn’t check out, so it was left out. The rest are kept.',
  'recovery.keptOut': '{count} changes didn’t check out, so they were left out. The rest are kept.',
  'recovery.refused.notBackup': 'That file isn’t a Corvessa backup. Pick a file that ends in .corvessa-backup.',
  'recovery.refused.otherPharmacy':
    'This PC can’t open that file: it belongs to another pharmacy, or isn’t Corvessa data.',
  'recovery.refused.unreadable':
    'That backup has changed since it was made, so nothing was taken from it. Try another copy.',
  'recovery.refused.unreadableDisk':
    'That drive’s data couldn’t be read, so nothing was taken from it. Try copying pharmacy.db off the drive and reading the copy.',
  'recovery.refused.notData': 'That isn’t a Corvessa PC’s data. Pick the file named pharmacy.db.',
  'recovery.refused.ownDisk': 'That is this PC’s own data: there is nothing to bring back from it.',
  'recovery.refused.incomplete':
    'That backup isn’t whole: some of its changes are missing or don’t check out. Try another copy.',
  'recovery.refused.diskFull':
    'This PC’s disk is full. What was brought back so far is kept: free some space, then bring back the rest.',
} as const satisfies Family<'recovery'>
