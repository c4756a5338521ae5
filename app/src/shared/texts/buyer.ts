import type { Family } from './family.ts'

export const buyer = {
  'buyer.title': 'Buyer details',
  'buyer.intro': 'For a business buyer’s records: their name and TIN print on the receipt.',
  'buyer.name': 'Name',
  'buyer.nameHelp': 'The person or company buying, as it should print.',
  'buyer.nameProblem': 'Type the buyer’s name on one line, up to 80 characters.',
  'buyer.tin': 'TIN',
  'buyer.optional': 'optional',
  'buyer.tinHelp': 'Such as C0001234567, or a Ghana Card number.',
  'buyer.tinProblem': 'A TIN is letters, digits and dashes, up to 20 characters.',
  'buyer.back': 'Back',
  'buyer.remove': 'Remove',
  'buyer.save': 'Save',
  'buyer.tinShown': 'TIN {tin}',
  'buyer.change': 'Change',
  'buyer.add': 'Add buyer details',
  'buyer.keys': 'F8',
} as const satisfies Family<'buyer'>
