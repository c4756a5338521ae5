import type { Family } from './family.ts'

export const activity = {} as const satisfies Family<'activity'>
