import type { Family } from './family.ts'

export const change = {
  'change.title': 'Choose your own PIN',
  'change.intro': '{name}, your PIN was given to you. Choose one only you know.',
  'change.rules': '4 to 6 digits. Not an easy one like 1234, 0000 or 1212.',
  'change.confirmTitle': 'Type your new PIN again',
  'change.confirmIntro': 'To be sure it’s the PIN you meant.',
  'change.next': 'Next',
  'change.save': 'Save my PIN',
  'change.mismatch': 'The two PINs didn’t match. Choose your PIN again.',
  'change.keys': 'Enter goes on, Esc cancels and signs out',
  'change.newPinLabel': 'New PIN',
  'change.confirmLabel': 'New PIN again',
} as const satisfies Family<'change'>
