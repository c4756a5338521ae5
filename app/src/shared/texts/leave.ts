import type { Family } from './family.ts'

export const leave = {
  'leave.title': 'There is an ongoing sale. Are you sure?',
  'leave.switchBody': 'Switching staff signs you out and clears the basket ({lines}, {total}).',
  'leave.countBody':
    'Counting the till closes it and signs you out, so the basket will be cleared ({lines}, {total}). Keep the Sale to finish it first.',
  'leave.switch': 'Switch staff',
  'leave.count': 'Count the till',
  'leave.keep': 'Keep the Sale',
} as const satisfies Family<'leave'>
