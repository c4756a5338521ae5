import type { Family } from './family.ts'

export const hardware = {} as const satisfies Family<'hardware'>
