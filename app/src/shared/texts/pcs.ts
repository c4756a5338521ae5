import type { Family } from './family.ts'

export const pcs = {
  'pcs.nameAndPrefix': '{name} ({prefix})',
} as const satisfies Family<'pcs'>
