import type { Family } from './family.ts'

export const expired = {} as const satisfies Family<'expired'>
