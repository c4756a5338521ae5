import type { Family } from './family.ts'

export const orders = {
  'orders.onlyWhatsApp': 'Only a WhatsApp link opens from the counter.',
} as const satisfies Family<'orders'>
