import type { Family } from './family.ts'

export const settings = {
  'settings.mainPc.pc': 'PC {name}',
} as const satisfies Family<'settings'>
