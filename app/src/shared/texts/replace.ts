import type { Family } from './family.ts'

export const replace = {
  'replace.title': 'Is this PC replacing one?',
  'replace.intro':
    'This pharmacy already has PCs in use. If this PC takes the place of one, choose it; otherwise add this PC beside them.',
  'replace.replacePc': 'Replace {name}',
  'replace.add': 'Add this PC',
  'replace.addMeta': 'The others carry on as they are.',
  'replace.suggested': 'Suggested',
  'replace.lastSeen': 'Last seen {date}, {time}',
  'replace.whatReplace':
    'This PC takes {name}’s place and name, with a receipt prefix of its own. {name} sends any sales it still holds, then stops. Selling here can start straight away.',
  'replace.whatAdd':
    'This PC joins the others with a receipt prefix of its own. Its staff and stock arrive once they sync.',
  'replace.nameLabel': 'What do you call this PC? (optional)',
  'replace.namePlaceholder': 'Front till',
  'replace.nameHelp': 'A name everyone knows it by, up to {max} characters. You can change it later in Manage › PCs.',
  'replace.nameNeeds': 'A PC’s name is up to {max} characters, on one line.',
  'replace.submitReplace': 'Replace {name}',
  'replace.submitAdd': 'Add this PC',
  'replace.back': 'Back to sign in',
  'replace.anotherQuestion': 'Is this PC in another Pharmacy of {business}?',
  'replace.anotherAction': 'Add that Pharmacy',
} as const satisfies Family<'replace'>
