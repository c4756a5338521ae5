import type { Family } from './family.ts'

export const ownerSignIn = {
  'ownerSignIn.title': 'Sign in to set up this PC',
  'ownerSignIn.intro': 'Use the Owner’s email and password. This PC joins your Pharmacy.',
  'ownerSignIn.password': 'Password',
  'ownerSignIn.forgot': 'Forgot your password? Reset it from the Corvessa website.',
  'ownerSignIn.submit': 'Sign in and set up this PC',
  'ownerSignIn.submitting': 'Setting up this PC…',
} as const satisfies Family<'ownerSignIn'>
