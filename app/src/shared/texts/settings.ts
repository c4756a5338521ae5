import type { Family } from './family.ts'

export const settings = {
  'settings.saving': 'Saving…',
  'settings.saved': 'Saved',
  'settings.mainPc.pc': 'PC {name}',
  'settings.mainPc.neverSeen': 'Not seen on this network yet',
  'settings.mainPc.notSeen': 'Not seen for {days} days',
} as const satisfies Family<'settings'>
