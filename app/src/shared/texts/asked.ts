import type { Family } from './family.ts'

export const asked = {
  'asked.button': 'Note as asked for',
  'asked.buttonCount': 'Note as asked for by {count} customers',
  'asked.keys': 'F9',
  'asked.done': 'Noted: {word}',
  'asked.doneCount': 'Noted: {word}, asked for by {count} customers',
} as const satisfies Family<'asked'>
