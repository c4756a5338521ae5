import type { Family } from './family.ts'

export const draft = {
  'draft.pickedUp': 'Picked up where you left off',
  'draft.startFresh': 'Start fresh',
  'draft.keep': 'Keep it',
  'draft.delivery.title': 'Start a new Delivery?',
  'draft.delivery.body': 'The lines and details you entered here will be cleared. Nothing has been recorded yet.',
  'draft.purchaseOrder.title': 'Start a new Purchase Order?',
  'draft.purchaseOrder.body':
    'The Supplier, lines and note you entered here will be cleared. Nothing has been made yet.',
} as const satisfies Family<'draft'>
