import type { Family } from './family.ts'

export const welcome = {
  'welcome.title': 'Set up Corvessa for your pharmacy',
  'welcome.lede': 'It takes a few minutes. After that this PC sells, also while the internet is gone.',
  'welcome.stepBusiness': 'Your Business, signed up with you as its Owner',
  'welcome.stepPc': 'This PC registered and its data locked',
  'welcome.stepSell': 'Open the till and sell straight away',
  'welcome.panelLabel': 'Sign up or sign in',
  'welcome.modeLabel': 'New or returning',
  'welcome.modeSignUp': 'New to Corvessa',
  'welcome.modeSignIn': 'I’ve signed up before',
  'welcome.signInNeeds': 'Type your email and password.',
  'welcome.fixFields': 'Some answers need a look. Each one says what to change.',
  'welcome.offline': 'Corvessa can’t be reached. Check this PC’s internet connection, then try again.',
  'welcome.wrongDate':
    'Corvessa can’t be reached, since this PC’s date looks wrong. Set its date and time in Windows, then try again.',
  'welcome.emailTaken': 'That email is signed up already. Choose “I’ve signed up before” to sign in.',
  'welcome.wrongPassword': 'That email and password don’t match. Check both and try again.',
  'welcome.tooMany': 'Too many tries in a short time. Wait a few minutes, then try again.',
  'welcome.noPharmacy': 'That email has no Pharmacy yet. Sign up with “New to Corvessa”.',
  'welcome.codeGone': 'That code has run out. Show a new one.',
  'welcome.retired': 'This PC was retired, so it can’t be set up again. Ask Corvessa on WhatsApp for help.',
  'welcome.notReplaceable': 'That PC was retired or replaced meanwhile. Sign in again to see the PCs in use.',
  'welcome.clockAhead':
    'Corvessa can’t add a Pharmacy just now. Try again in a few minutes; if it keeps happening, message Corvessa.',
  'welcome.pharmacyLimit':
    'This Business has as many Pharmacies as Corvessa can list. Message Corvessa on WhatsApp to add more.',
  'welcome.refused': 'Corvessa didn’t accept that. Sign in again, then try once more.',
  'welcome.internal': 'Something went wrong on the way. Try again; if it keeps happening, call Corvessa.',
} as const satisfies Family<'welcome'>
