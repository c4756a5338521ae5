import type { Family } from './family.ts'

export const app = {
  'app.name': 'Corvessa',
  'app.replaceFile': '{name} is there already. Replace it?',
} as const satisfies Family<'app'>
