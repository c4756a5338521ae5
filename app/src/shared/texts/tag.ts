import type { Family } from './family.ts'

export const tag = {
  'tag.class': 'Class {medicineClass}',
  'tag.unconfirmed': 'Unconfirmed class',
  'tag.controlled': 'Controlled',
  'tag.precursor': 'Precursor',
  'tag.local': 'Local product',
} as const satisfies Family<'tag'>
