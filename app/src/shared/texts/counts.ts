import type { Family } from './family.ts'

export const counts = {} as const satisfies Family<'counts'>
