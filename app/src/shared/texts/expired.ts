import type { Family } from './family.ts'

export const expired = {
  'expired.quantity': '{quantity} {baseUnit}',
  'expired.writeOff': 'Write off',
  'expired.writeOffFor': 'Write off batch {batchNumber} of {name}',
  'expired.title': 'Expired stock to write off',
  'expired.intro':
    "These batches are past their expiry date, so they can't be sold. Take them off the shelf to be written off.",
  'expired.search': 'Find expired stock',
  'expired.searchPlaceholder': 'Product name or batch number',
  'expired.sort.expiry': 'Soonest expiry first',
  'expired.sort.name': 'By name',
  'expired.sort.quantity': 'Most stock first',
  'expired.none': 'No expired stock on record.',
  'expired.countOne': '1 batch to take off the shelf',
  'expired.count': '{count} batches to take off the shelf',
  'expired.col.product': 'Product',
  'expired.col.batch': 'Batch',
  'expired.col.expiry': 'Expired on',
  'expired.col.quantity': 'On record',
  'expired.col.action': 'Write off',
} as const satisfies Family<'expired'>
