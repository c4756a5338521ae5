import type { Family } from './family.ts'

export const registration = {} as const satisfies Family<'registration'>
