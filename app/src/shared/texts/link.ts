import type { Family } from './family.ts'

export const link = {
  'link.offer': 'Link this barcode',
  'link.offerKey': 'Alt L',
  'link.linked': 'Linked: a scan of it is one {packLevel} of {name}.',
  'link.title': 'Link this barcode',
  'link.intro': 'Pick the product and the pack this barcode is printed on. From then on a scan of it finds that pack.',
  'link.find': 'Find the product',
  'link.findPlaceholder': 'Type the product’s name',
  'link.noMatch': 'No product matches “{text}”.',
  'link.otherProduct': 'Another product',
  'link.packLevel': 'Printed on one',
  'link.back': 'Back',
  'link.cancel': 'Not now',
  'link.backKey': 'Esc',
  'link.saving': 'Linking…',
  'link.confirm': 'Link it: one {packLevel}',
  'link.confirmIdle': 'Link it',
  'link.confirmKey': 'Enter',
} as const satisfies Family<'link'>
