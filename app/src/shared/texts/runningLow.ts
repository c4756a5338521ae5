import type { Family } from './family.ts'

export const runningLow = {} as const satisfies Family<'runningLow'>
