import type { Family } from './family.ts'

export const counting = {} as const satisfies Family<'counting'>
