import type { Family } from './family.ts'

export const exceptions = {} as const satisfies Family<'exceptions'>
