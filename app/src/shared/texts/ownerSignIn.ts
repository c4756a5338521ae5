import type { Family } from './family.ts'

export const ownerSignIn = {
  'ownerSignIn.password': 'Password',
} as const satisfies Family<'ownerSignIn'>
