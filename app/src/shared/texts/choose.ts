import type { Family } from './family.ts'

export const choose = {
  'choose.title': 'Which pharmacy is this PC in?',
  'choose.intro': 'It joins that pharmacy and sells there.',
  'choose.another': 'Another Pharmacy of {business}',
  'choose.anotherMeta': 'Add it to {business}, then set up this PC there',
  'choose.submit': 'Set up this PC here',
  'choose.submitAnother': 'Add a Pharmacy',
} as const satisfies Family<'choose'>
