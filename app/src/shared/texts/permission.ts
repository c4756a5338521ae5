import type { Family } from './family.ts'

export const permission = {} as const satisfies Family<'permission'>
