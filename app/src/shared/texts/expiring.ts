import type { Family } from './family.ts'

export const expiring = {} as const satisfies Family<'expiring'>
