import type { Family } from './family.ts'

export const retired = {
  'retired.screen.title': 'This PC was retired',
  'retired.screen.replaced': 'Another PC took its place on {date}. Selling carries on there.',
  'retired.screen.lost': 'It was reported lost on {date}.',
  'retired.screen.stolen': 'It was reported stolen on {date}.',
  'retired.screen.unused': 'The Owner put it away on {date}: it is no longer used.',
  'retired.screen.keptTitle': 'What it recorded is kept',
  'retired.screen.kept': 'Every sale it sent stays in the pharmacy’s records, and nothing on this PC is deleted.',
  'retired.screen.unsent':
    'This PC still holds {what} that it couldn’t send. Once an Owner sets it up afresh, it sends them.',
  'retired.screen.staysHere':
    'This PC still holds {what} that it couldn’t send. They stay on its disk when it is set up afresh. Then choose “Read its drive…” in Manage › PCs, and the file pharmacy-….db in its Corvessa folder: what fits the pharmacy’s records comes back.',
  'retired.screen.ownerNext':
    'To sell on this computer again, set it up afresh: it gets a new receipt prefix of its own.',
  'retired.screen.cashierNext': 'Sell on the pharmacy’s other PCs. Tell the Owner if this is a surprise.',
  'retired.afresh.action': 'Set it up afresh',
  'retired.afresh.title': 'Set this PC up afresh?',
  'retired.afresh.body':
    'Corvessa starts again here as on a new PC, and needs the internet for that. Sales it couldn’t send yet go out once it’s back in this pharmacy. The old records stay on this PC’s disk.',
  'retired.afresh.bodyStays':
    'Corvessa starts again here as on a new PC, and needs the internet for that. The old records stay on this PC’s disk.',
  'retired.afresh.tillOpen': 'Its till is still open: count and close it first, so that its cash is on record.',
  'retired.afresh.cancel': 'Not now',
  'retired.afresh.failed': 'This PC couldn’t be set up afresh just now. Try again in a moment.',

  'retired.facts.retired': 'Retired',
  'retired.reason.replacedBy': 'Replaced by {name}, {when}',
  'retired.reason.replaced': 'Replaced by another PC, {when}',
  'retired.reason.lost': 'Reported lost, {when}',
  'retired.reason.stolen': 'Reported stolen, {when}',
  'retired.reason.unused': 'No longer used, {when}',
  'retired.facts.window': 'May be lost',
  'retired.facts.windowNone': 'Nothing: every sale it made before then is here',
  'retired.facts.windowAll': 'Everything it recorded, up to {to}',
  'retired.facts.windowFrom': 'What it recorded from {from} to {to}',
  'retired.facts.recovered': 'Came back since',
  'retired.facts.recoveredOne': '1 change from this window',
  'retired.facts.recoveredCount': '{count} changes from this window',
  'retired.wholeBefore':
    'Every sale it made before it was retired is here. It was used after, so later sales may still be only on its drive.',
  'retired.lateStillTaken': 'If its sales turn up later (from a backup or its disk), they are still taken and counted.',

  'retired.putRight.title': 'To put it right',
  'retired.putRight.disk': 'Bring back what is on {name}’s drive',
  'retired.putRight.diskWhy':
    'If its drive still works, plug it into this PC. Its changes come back and this window narrows.',
  'retired.putRight.diskGo': 'Go to PCs',
  'retired.putRight.count': 'Count all your stock',
  'retired.putRight.countWhy': 'A full Stock Count sets stock to what is on the shelves, whatever that PC sold.',
  'retired.putRight.countGo': 'Go to Stock Counts',
  'retired.putRight.till': 'Count {name}’s cash',
  'retired.putRight.tillWhy': 'Its till is still open. Count the cash it took, and its till closes here.',
  'retired.putRight.tillNone': 'Its till isn’t open: nothing to count.',
  'retired.putRight.tillClosed': 'Closed here: {counted} counted, {expected} expected from what reached this PC.',
  'retired.putRight.tillGo': 'Count its cash',
  'retired.putRight.credit': 'Check credit balances',
  'retired.putRight.creditWhy':
    'Credit sold or repaid on that PC may be missing. Adjust any balance a customer disputes.',
  'retired.putRight.creditGo': 'Go to Credit',
} as const satisfies Family<'retired'>
