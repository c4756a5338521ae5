import type { Family } from './family.ts'

export const app = {
  'app.name': 'Corvessa',
} as const satisfies Family<'app'>
