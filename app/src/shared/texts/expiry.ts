import type { Family } from './family.ts'

export const expiry = {
  'expiry.views': 'Expiring & expired',
  'expiry.view.expiring': 'Expiring soon',
  'expiry.view.expiring.counted': 'Expiring soon, {count} Expiry Checks due',
  'expiry.view.unknown': 'Unknown expiry',
  'expiry.view.expired': 'Expired stock',
  'expiry.view.expired.counted': 'Expired stock, {count} expired',
} as const satisfies Family<'expiry'>
