import type { Family } from './family.ts'

export const till = {
  'till.keypad': 'Number keys',
  'till.point': 'Point',
  'till.amountPlaceholder': '0.00',
  'till.openTitle': 'Open the till',
  'till.handoverTitle': '{name}’s till is still open',
  'till.statusLabel': 'Till Session',
  'till.statusClosed': 'Till closed',
  'till.statusClosedHint': 'Open it to sell',
  'till.statusOpen': 'Till open',
  'till.statusOpenSince': 'Since {time}, Count and close',
  'till.statusHandover': '{name}’s till is open',
  'till.statusHandoverHint': 'Count it to take over',
  'till.delete': 'Delete',
} as const satisfies Family<'till'>
