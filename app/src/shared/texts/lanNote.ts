import type { Family } from './family.ts'

export const lanNote = {
  'lanNote.title': 'This PC can’t reach your other PCs.',
  'lanNote.what': 'Sales still save here and go to the cloud when it’s online.',
  'lanNote.show': 'See how to fix it',
} as const satisfies Family<'lanNote'>
