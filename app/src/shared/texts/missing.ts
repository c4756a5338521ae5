import type { Family } from './family.ts'

export const missing = {} as const satisfies Family<'missing'>
