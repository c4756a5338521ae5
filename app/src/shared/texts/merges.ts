import type { Family } from './family.ts'

export const merges = {} as const satisfies Family<'merges'>
