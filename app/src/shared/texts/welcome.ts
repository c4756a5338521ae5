import type { Family } from './family.ts'

export const welcome = {
  'welcome.title': 'Set up Corvessa for your pharmacy',
  'welcome.offline': 'Corvessa can’t be reached. Check this PC’s internet connection, then try again.',
  'welcome.wrongPassword': 'That email and password don’t match. Check both and try again.',
  'welcome.tooMany': 'Too many tries in a short time. Wait a few minutes, then try again.',
  'welcome.internal': 'Something went wrong on the way. Try again; if it keeps happening, call Corvessa.',
  'welcome.signInNeeds': 'Type your email and password.',
  'welcome.retired': 'This PC was retired, so it can’t be set up again. Ask Corvessa on WhatsApp for help.',
} as const satisfies Family<'welcome'>
