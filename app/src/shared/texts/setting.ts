import type { Family } from './family.ts'

export const setting = {} as const satisfies Family<'setting'>
