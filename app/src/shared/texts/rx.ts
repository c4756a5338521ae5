import type { Family } from './family.ts'

export const rx = {
  'rx.title': 'Who is this medicine for?',
} as const satisfies Family<'rx'>
