import type { Family } from './family.ts'

export const suppliers = {} as const satisfies Family<'suppliers'>
