import type { Family } from './family.ts'

export const startup = {
  'startup.opening': 'Opening the pharmacy’s records…',
  'startup.workingOut': 'Updating the pharmacy’s records',
  'startup.workingOutOnce':
    'This happens once after an update, on a new PC, or when damaged records are mended. It takes a few minutes. If Corvessa is closed meanwhile, it goes on from here when it is opened again.',
  'startup.title': "Corvessa can't start",
  'startup.stoppedTitle': 'Corvessa has stopped',
  'startup.noDpapi': "Windows data protection (DPAPI) isn't available, so the database can't be unlocked.",
  'startup.noDatabase': "The database couldn't be opened: {reason}",
  'startup.database.notOurs':
    "It is damaged, or it isn't this PC's. Open Corvessa again. If you see this again, call Corvessa.",
  'startup.database.damaged':
    'It is damaged. Open Corvessa again, which mends it if it can. If you see this again, call Corvessa.',
  'startup.database.noRoomToMend':
    'A part of it is damaged, and mending it needs {room} GB more free space on this disk. Free some, then open Corvessa again.',
  'startup.database.diskFull': 'The disk is full. Nothing is lost: free some space on it, then open Corvessa again.',
  'startup.database.inUse': 'Another program is using it',
  'startup.database.disk': "The disk can't be read or written",
  'startup.writerStopped': 'The part of Corvessa that saves Sales stopped unexpectedly (code {code}).',
  'startup.failed': "Corvessa couldn't start: {reason}",
  'startup.noStatus':
    'This PC couldn’t tell whether it is registered. Close Corvessa and open it again; if it keeps happening, call Corvessa.',
} as const satisfies Family<'startup'>
