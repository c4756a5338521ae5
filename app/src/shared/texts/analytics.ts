import type { Family } from './family.ts'

export const analytics = {} as const satisfies Family<'analytics'>
