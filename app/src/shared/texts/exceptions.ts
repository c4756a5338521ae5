import type { Family } from './family.ts'

export const exceptions = {
  'exceptions.nobody': 'someone',
} as const satisfies Family<'exceptions'>
