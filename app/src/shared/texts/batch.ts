import type { Family } from './family.ts'

export const batch = {
  'batch.option': 'Batch {batchNumber}, exp {expiry}',
  'batch.noNumber': 'no number',
  'batch.unknownExpiry': 'unknown',
  'batch.change': 'Change the batch of {name}',
  'batch.onlyExpired': "Only expired batches on record: don't hand over expired stock",
  'batch.none': 'No batch on record',
  'batch.pickerTitle': 'Sell {name} from',
  'batch.expired': "Expired, can't be sold",
  'batch.left': '{quantity} {baseUnit} left',
  'batch.soonest': 'Soonest expiry',
} as const satisfies Family<'batch'>
