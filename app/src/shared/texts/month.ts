import type { Family } from './family.ts'

export const month = {} as const satisfies Family<'month'>
