import type { Family } from './family.ts'

export const draft = {} as const satisfies Family<'draft'>
