import type { Family } from './family.ts'

export const protectedActions = {} as const satisfies Family<'protected'>
