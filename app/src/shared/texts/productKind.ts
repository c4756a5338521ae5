import type { Family } from './family.ts'

export const productKind = {} as const satisfies Family<'productKind'>
