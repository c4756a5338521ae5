import type { Family } from './family.ts'

export const addExpiry = {} as const satisfies Family<'addExpiry'>
