import type { Family } from './family.ts'

export const drawer = {
  'drawer.opening': 'Opening the drawer…',
  'drawer.opened': 'Drawer opened.',
  'drawer.openedAlready': 'The drawer was opened already.',
  'drawer.openToCount': 'Open the drawer to count',
  'drawer.unreachable':
    'The drawer didn’t open: the printer didn’t answer. Check it is on and plugged in, then try again.',
  'drawer.failed': 'The drawer didn’t open: {detail}',
  'drawer.tryAgain': 'Try again',
  'drawer.continue': 'Carry on',
} as const satisfies Family<'drawer'>
