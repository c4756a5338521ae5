import type { Family } from './family.ts'

export const pairing = {
  'pairing.offer': 'Your pharmacy already has a PC?',
  'pairing.offerAction': 'Add this one with a code',
  'pairing.asideTitle': 'Add this PC to your pharmacy',
  'pairing.asideLede': 'Nothing to type here. The Owner’s phone lets this PC in.',
  'pairing.asideApprove': 'You approve it from your phone, as the Owner',
  'pairing.asideKey': 'It gets your pharmacy’s key, and its data is locked',
  'pairing.asideStaff': 'Your staff sign in once your other PCs sync',
  'pairing.title': 'Add this PC with a code',
  'pairing.intro':
    'On your phone, open Corvessa and enter this code. This PC joins your pharmacy within a few seconds of your approval.',
  'pairing.codeSpoken': 'Code {letters}',
  'pairing.waiting': 'Waiting for your approval',
  'pairing.runsOut': 'Runs out in {time}',
  'pairing.asking': 'Getting a code…',
  'pairing.goneTitle': 'This code has run out',
  'pairing.goneBody': 'Each code lasts {minutes} minutes. Show a new one when your phone is ready.',
  'pairing.newCode': 'Show a new code',
  'pairing.stepsTitle': 'On your phone',
  'pairing.stepOpen': 'Open Corvessa and sign in as the Owner.',
  'pairing.stepPharmacy': 'Choose the pharmacy this PC is in.',
  'pairing.stepCode': 'Enter the code shown here.',
  'pairing.safety': 'Only approve a code you can see on this PC. Nobody from Corvessa will ever ask you for one.',
  'pairing.offline':
    'Corvessa can’t be reached from this PC just now. It keeps checking; the code works until it runs out.',
  'pairing.back': 'Back to sign in',
} as const satisfies Family<'pairing'>
