import type { Family } from './family.ts'

export const packLevels = {} as const satisfies Family<'packLevels'>
