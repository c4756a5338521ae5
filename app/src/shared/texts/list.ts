import type { Family } from './family.ts'

export const list = {
  'list.separator': ', ',
} as const satisfies Family<'list'>
