import type { Family } from './family.ts'

export const help = {
  'help.line': 'Need a hand setting up? Message us on WhatsApp: {number}',
} as const satisfies Family<'help'>
