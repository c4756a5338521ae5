import type { Family } from './family.ts'

export const taxCategory = {} as const satisfies Family<'taxCategory'>
