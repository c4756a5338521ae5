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
  'retired.screen.ownerNext':
    'To sell on this computer again, set it up afresh: it gets a new receipt prefix of its own.',
  'retired.screen.cashierNext': 'Sell on the pharmacy’s other PCs. Tell the Owner if this is a surprise.',
  'retired.afresh.action': 'Set it up afresh',
  'retired.afresh.title': 'Set this PC up afresh?',
  'retired.afresh.body':
    'Corvessa starts again here as on a new PC, and needs the internet for that. Sales it couldn’t send yet go out once it’s back in this pharmacy. The old records stay on this PC’s disk.',
  'retired.afresh.tillOpen': 'Its till is still open: count and close it first, so that its cash is on record.',
  'retired.afresh.cancel': 'Not now',
  'retired.afresh.failed': 'This PC couldn’t be set up afresh just now. Try again in a moment.',
} as const satisfies Family<'retired'>
