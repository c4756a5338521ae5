import type { Family } from './family.ts'

export const roles = {} as const satisfies Family<'roles'>
