import type { Family } from './family.ts'

export const signup = {
  'signup.email': 'Email',
} as const satisfies Family<'signup'>
