import type { Family } from './family.ts'

export const check = {} as const satisfies Family<'check'>
