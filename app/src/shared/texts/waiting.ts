import type { Family } from './family.ts'

export const waiting = {
  'waiting.title': 'This PC is registered',
  'waiting.intro':
    'It belongs to your Pharmacy now. Its staff and sales arrive from the Pharmacy’s other PCs once they sync with this one; then sign in here as usual.',
  'waiting.progress': 'How much has arrived',
  'waiting.alone':
    'None of the Pharmacy’s other PCs can be reached. Switch one on, and connect both to the shop’s network or the internet.',
  'waiting.diskFull':
    'This PC’s disk is full. What has arrived is kept: free some space, and the rest follows by itself.',
} as const satisfies Family<'waiting'>
