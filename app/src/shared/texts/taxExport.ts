import type { Family } from './family.ts'

export const taxExport = {} as const satisfies Family<'taxExport'>
