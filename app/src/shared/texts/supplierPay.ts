import type { Family } from './family.ts'

export const supplierPay = {} as const satisfies Family<'supplierPay'>
