import type { Family } from './family.ts'

export const keys = {
  'keys.dropped': 'A key you typed wasn’t read. Type it again.',
} as const satisfies Family<'keys'>
