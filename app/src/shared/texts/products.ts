import type { Family } from './family.ts'

export const products = {} as const satisfies Family<'products'>
