import type { Family } from './family.ts'

export const arriving = {
  'arriving.title': 'Records are still on their way to this PC.',
  'arriving.what': '{held} of {all} are here. Until the rest has come, stock, debts and staff may be out of date.',
} as const satisfies Family<'arriving'>
