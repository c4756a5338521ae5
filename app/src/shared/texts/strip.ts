import type { Family } from './family.ts'

export const strip = {
  'strip.hideUntilTomorrow': 'Hide until tomorrow',
} as const satisfies Family<'strip'>
