import type { Family } from './family.ts'

export const pin = {
  'pin.delete': 'Delete the last digit',
  'pin.keypad': 'Keypad',
} as const satisfies Family<'pin'>
