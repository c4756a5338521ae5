import type { Family } from './family.ts'

export const delivery = {} as const satisfies Family<'delivery'>
