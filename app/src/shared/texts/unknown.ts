import type { Family } from './family.ts'

export const unknown = {} as const satisfies Family<'unknown'>
