import type { Family } from './family.ts'

export const correct = {} as const satisfies Family<'correct'>
