import type { Family } from './family.ts'

export const signin = {
  'signin.title': 'Who’s at the counter?',
  'signin.intro': 'Tap your name, then type your PIN.',
  'signin.noNames': 'The names couldn’t be read. Trying again…',
  'signin.typeAhead': 'Type the first letters of a name to jump to it',
  'signin.pick': 'Pick your name to sign in.',
  'signin.pinLabel': 'PIN for {name}',
  'signin.submit': 'Sign in',
  'signin.checking': 'Checking…',
  'signin.keys': 'Type your PIN, Enter signs in, Esc goes back',
  'signin.wrongPin': 'Wrong PIN. {count} tries left before a 5-minute lock.',
  'signin.wrongPinOne': 'Wrong PIN. 1 try left before a 5-minute lock.',
  'signin.failed': 'Couldn’t sign in. Please try again.',
  'signin.lockedTitle': 'Locked for now',
  'signin.lockedBody': 'Too many wrong PINs. {name} can try again at {time}.',
  'signin.lockedCountdown': 'Unlocks in {time}',
  'signin.lockedHelp': 'Forgot the PIN? A manager can reset it on the Staff screen.',
  'signin.lockedTile': 'Locked until {time}',
  'signin.oneTimeTile': 'Chooses a PIN at sign-in',
  'signin.back': 'Back',
} as const satisfies Family<'signin'>
