import type { Family } from './family.ts'

export const setup = {
  'setup.title': 'Set up the first Owner',
  'setup.intro':
    'This counter has no staff yet. Add yourself as the Owner: an Owner can do everything, and adds the staff.',
  'setup.name': 'Your name',
  'setup.pin': 'Choose your PIN',
  'setup.pinHelp': '4 to 6 digits. Not an easy one like 1234, 0000 or 1212.',
  'setup.confirm': 'Type the PIN again',
  'setup.submit': 'Set up and sign in',
  'setup.saving': 'Setting up…',
  'setup.nameNeeded': 'Type your name.',
  'setup.mismatch': 'The two PINs don’t match.',
  'setup.ownerPinTitle': 'Choose your counter PIN',
  'setup.ownerSignInTitle': 'Sign in as the Owner',
  'setup.ownerSignInIntro':
    '{name}, sign in with your Corvessa email and password before you choose your counter PIN on this PC.',
  'setup.ownerSignInSubmit': 'Sign in',
  'setup.ownerSignInChecking': 'Checking…',
  'setup.notOwner': 'That email and password aren’t this Pharmacy’s Owner. Check both and try again.',
  'setup.ownerPinIntro': '{name}, choose the PIN you’ll sign in with at the counter.',
} as const satisfies Family<'setup'>
