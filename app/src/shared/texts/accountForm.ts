import type { Family } from './family.ts'

export const accountForm = {
  'accountForm.addTitle': 'Add a Credit Account',
  'accountForm.editTitle': 'Change {name}’s details',
  'accountForm.intro': 'A Patient, a family head or a company. The TIN prints on their credit receipts.',
  'accountForm.name': 'Name',
  'accountForm.namePlaceholder': 'e.g. Asante family',
  'accountForm.phone': 'Phone',
  'accountForm.optional': 'Optional',
  'accountForm.tin': 'TIN',
  'accountForm.tinHelp': 'For a business buyer’s tax records. Printed on their receipts as Buyer Details.',
  'accountForm.limit': 'Credit limit',
  'accountForm.limitPlaceholder': 'Blank = no limit',
  'accountForm.limitManager': 'Only a manager sets a credit limit.',
  'accountForm.cancel': 'Cancel',
  'accountForm.add': 'Add account',
  'accountForm.save': 'Save',
  'accountForm.saving': 'Saving…',
  'accountForm.nameNeeded': 'Give the account a name.',
  'accountForm.limitUnreadable': 'Type the limit, like 300, or leave it blank.',
} as const satisfies Family<'accountForm'>
