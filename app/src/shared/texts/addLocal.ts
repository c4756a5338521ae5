import type { Family } from './family.ts'

export const addLocal = {} as const satisfies Family<'addLocal'>
