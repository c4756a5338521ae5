import type { Family } from './family.ts'

export const prices = {} as const satisfies Family<'prices'>
