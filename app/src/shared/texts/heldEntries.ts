import type { Family } from './family.ts'

export const heldEntries = {
  'heldEntries.titleOne': '1 Entry can’t be sent yet.',
  'heldEntries.title': '{count} Entries can’t be sent yet.',
  'heldEntries.what': 'Keep this PC and its data folder as they are, and message Corvessa on WhatsApp: {number}',
} as const satisfies Family<'heldEntries'>
