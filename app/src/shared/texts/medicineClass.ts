import type { Family } from './family.ts'

export const medicineClass = {} as const satisfies Family<'medicineClass'>
