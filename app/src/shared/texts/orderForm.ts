import type { Family } from './family.ts'

export const orderForm = {} as const satisfies Family<'orderForm'>
