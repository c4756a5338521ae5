import type { Family } from './family.ts'

export const writeOff = {} as const satisfies Family<'writeOff'>
