import type { Family } from './family.ts'

export const entry = {
  'entry.unknownKind': 'Unknown entry ({kind})',
} as const satisfies Family<'entry'>
