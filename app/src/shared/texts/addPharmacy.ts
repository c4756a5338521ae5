import type { Family } from './family.ts'

export const addPharmacy = {
  'addPharmacy.asideTitle': 'Add another Pharmacy',
  'addPharmacy.asideLede': 'One more Pharmacy, under the same Owner’s sign-in.',
  'addPharmacy.asideBusiness': 'Added to your Business, with a key of its own',
  'addPharmacy.asidePc': 'This PC becomes its first PC',
  'addPharmacy.asidePin': 'You choose your counter PIN there, then sell',
  'addPharmacy.title': 'Add another Pharmacy to {business}',
  'addPharmacy.intro':
    'Tell us about the new Pharmacy. Its receipts print the name, town, Area and phone you type here.',
  'addPharmacy.sectionPharmacy': 'The new Pharmacy',
  'addPharmacy.nameHelp': 'Two of your Pharmacies can share a name; the town and Area tell them apart.',
  'addPharmacy.submit': 'Add this Pharmacy',
  'addPharmacy.submitting': 'Adding the Pharmacy…',
  'addPharmacy.back': 'Back',
} as const satisfies Family<'addPharmacy'>
