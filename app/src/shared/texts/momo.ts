import type { Family } from './family.ts'

export const momo = {
  'momo.title': 'MoMo',
  'momo.keys': 'F2',
  'momo.amount': 'Amount by MoMo',
  'momo.amountPlaceholder': 'Blank = {amount}',
  'momo.reference': 'MoMo Reference',
  'momo.referenceOptional': 'Optional',
  'momo.referencePlaceholder': 'Transaction ID from the SMS',
  'momo.referenceHelp': 'No ID to hand? Leave it blank: it can be added when the till is closed.',
  'momo.hint': 'Press Enter (or F2 again) once the customer’s SMS shows the payment.',
  'momo.hintSplit': 'Type the part paid by MoMo. Enter moves to the MoMo Reference; Enter again takes the part.',
  'momo.byMomo': 'By MoMo',
  'momo.checkLabel': 'The customer’s SMS should show',
  'momo.received': 'Payment received',
  'momo.tooMuch': 'MoMo can’t be more than what is due ({amount}): MoMo gives no change.',
  'momo.referenceTooLong': 'A MoMo Reference is at most 64 characters.',
  'momo.notReference':
    'The ID in the SMS has digits. If “{text}” is who paid, press Enter again. If it is a product, it isn’t in the basket.',
  'momo.scannedIntoReference': 'That was a barcode, not a MoMo Reference. Type the ID from the SMS.',
} as const satisfies Family<'momo'>
