import type { Family } from './family.ts'

export const supplierForm = {} as const satisfies Family<'supplierForm'>
