import type { Family } from './family.ts'

export const backup = {
  'backup.label': 'Backup',
  'backup.never': 'Not backed up yet',
  'backup.backedUpToday': 'Backed up today, {time}',
  'backup.backedUpYesterday': 'Backed up yesterday',
  'backup.backedUpDaysAgo': 'Backed up {days} days ago',
  'backup.backedUpOn': 'Backed up {date}',
  'backup.notBackedUp': 'This PC hasn’t backed up to Corvessa online for {days} days',
  'backup.dayAndTime': '{date}, {time}',
  'backup.backedUpAt': 'Last backed up: {when}',
  'backup.since': 'Since then: {what} recorded on this PC',
  'backup.countSaleOne': '1 sale',
  'backup.countSales': '{count} sales',
  'backup.countChangeOne': '1 change',
  'backup.countChanges': '{count} changes',
  'backup.and': ' and ',
  'backup.seeSince': 'See what’s been recorded since',
  'backup.lastCheckedOne': 'Last backup checked: {when}, 1 sale',
  'backup.lastChecked': 'Last backup checked: {when}, {count} sales',
  'backup.doneHint': 'Everything made on this PC is kept online as well.',
  'backup.overdueHint':
    'Your sales are safe on this PC. Connect when you can to keep a copy of them online, or export a backup to a USB drive.',
  'backup.waitingHint':
    'What’s been recorded since is safe on this PC, and goes online by itself as soon as this PC, or another PC of the Pharmacy, reaches the internet.',
  'backup.waitingHintAlone':
    'What’s been recorded since is safe on this PC, and goes online by itself as soon as this PC reaches the internet.',
  'backup.retiredHint':
    'This PC was retired, and sends nothing more. What’s been recorded since stays here until an Owner sets it up afresh.',
  'backup.askOwner': 'Your sales are safe on this PC. An Owner or manager can make an online copy from here.',
  'backup.close': 'Close',
  'backup.tryConnect': 'Try to connect',
  'backup.connecting': 'Reaching Corvessa online…',
  'backup.reached': 'Reached Corvessa online.',
  'backup.notReached': 'Couldn’t reach Corvessa online. Sales are safe on this PC; try again when it’s online.',
  'backup.connectFailed': 'This PC couldn’t try just now. Try again in a moment.',
  'backup.export': 'Export backup',
  'backup.exported': 'Backup saved and checked: {sales} sales, {count} changes in all, locked with the Pharmacy’s key.',
  'backup.unchecked': 'This backup couldn’t be checked, so it wasn’t kept. Try again, or save it on another drive.',
  'backup.exportFailed': 'The backup couldn’t be saved there. Try another folder or drive.',
  'backup.dialog.files': 'Corvessa backups',
  'backup.dialog.save': 'Save a backup of this PC',
} as const satisfies Family<'backup'>
