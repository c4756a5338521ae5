import type { Family } from './family.ts'

export const opening = {} as const satisfies Family<'opening'>
