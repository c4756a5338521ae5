import type { Family } from './family.ts'

export const session = {
  'session.label': 'Signed in',
  'session.switch': 'Switch staff',
} as const satisfies Family<'session'>
