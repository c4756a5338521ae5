import type { Family } from './family.ts'

export const link = {} as const satisfies Family<'link'>
