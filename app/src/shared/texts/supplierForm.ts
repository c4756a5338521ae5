import type { Family } from './family.ts'

export const supplierForm = {
  'supplierForm.addTitle': 'Add a Supplier',
  'supplierForm.editTitle': 'Change {name}',
  'supplierForm.intro': 'The phone is where Purchase Orders go on WhatsApp.',
  'supplierForm.name': 'Name',
  'supplierForm.phone': 'Phone (WhatsApp)',
  'supplierForm.optional': 'Optional',
  'supplierForm.notes': 'Notes',
  'supplierForm.notesPlaceholder': 'Rep’s name, delivery days, account number',
  'supplierForm.add': 'Add Supplier',
  'supplierForm.save': 'Save',
  'supplierForm.saving': 'Saving…',
  'supplierForm.cancel': 'Cancel',
  'supplierForm.nameNeeded': 'Type the Supplier’s name.',
  'supplierForm.namePlaceholder': 'e.g. Volta Pharma Wholesale',
} as const satisfies Family<'supplierForm'>
