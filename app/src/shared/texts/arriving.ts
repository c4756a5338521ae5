import type { Family } from './family.ts'

export const arriving = {
  'arriving.title': 'This PC doesn’t have all records yet.',
  'arriving.what':
    '{held} of {all} are here. Keep your other PCs on: until the rest has come, stock, debts and staff may be out of date.',
} as const satisfies Family<'arriving'>
