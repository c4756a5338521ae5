import type { Family } from './family.ts'

export const scan = {
  'scan.misread': "That scan didn't read properly. Scan it again.",
  'scan.howMany': 'How many of them? Type a number like 3, and scan again.',
  'scan.notForThisBox': 'That was a barcode. Type what this box asks for.',
  'scan.answerFirst': 'That scan wasn’t read. Answer this first, then scan again.',
  'scan.unknown': 'No product has barcode {gtin}.',
  'scan.sizesLink':
    '{name}: you linked this barcode to a {level} of {barcode} {unit}, and it holds {own} now. Pick the pack by hand.',
  'scan.sizesCatalogue':
    "{name}: this barcode's {level} holds {barcode} {unit}, yours holds {own}. Pick the pack by hand.",
  'scan.reviewMerges': 'Review Product Merges',
  'scan.reviewLevels': 'Review Pack Levels',
} as const satisfies Family<'scan'>
