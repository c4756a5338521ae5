/**
 * Before a batch expires, someone looks how much of it is really left on the shelf.
 */
import { bigint, index, table, text } from '../database/table.ts'

/** The first check by position stands for its batch and expiry. */
export const expiryChecks = table(
  'expiry_checks',
  {
    entry_id: text,
    stock_item_id: text,
    batch_id: text,
    expiry: text,
    position: text,
    at: bigint,
    by: text,
    counted: bigint,
  },
  ['entry_id'],
  { indexes: [index('expiry_checks_batch', ['batch_id', 'expiry', 'position'])] },
)
