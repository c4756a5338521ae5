import type { Family } from './family.ts'

export const number = {
  'number.amountPlaceholder': '0.00',
  'number.save': 'Save',
  'number.clear': 'Clear',
  'number.notSaved': 'Not saved yet. Your number is still here: try again.',
  'number.range': 'Type a whole number from {min} to {max}.',
} as const satisfies Family<'number'>
