import type { Family } from './family.ts'

export const date = {
  'date.locale': 'en-GB',
  'date.unknownTime': 'Unknown time',
  'date.placeholder': 'dd/mm/yyyy',
  'date.doesNotExist': 'That date doesn’t exist. Type it as dd/mm/yyyy.',
  'date.unfinished': 'Type the whole date as dd/mm/yyyy, with four digits for the year.',
  'date.unfinishedOrMonth': 'Type the date as dd/mm/yyyy, or the month and year as mm/yyyy.',
  'date.onOrAfter': 'Use {date} or a later date.',
  'date.onOrBefore': 'Use {date} or an earlier date.',
  'date.between': 'Use a date from {from} to {to}.',
} as const satisfies Family<'date'>
