import type { Family } from './family.ts'

export const read = {
  'read.failed': 'This couldn’t be read just now.',
  'read.retry': 'Try again',
} as const satisfies Family<'read'>
