/**
 * Finds the sale of a return that was taken before the sale was known here, by its receipt number.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

/** All that ever happened to a receipt number, so that returns meet their sale in one order on every PC. */
export const receiptPoints = table(
  'receipt_points',
  {
    pharmacy_id: text,
    receipt_number: text,
    position: text,
    entry_id: text,
    /** "sale", "return", "unseenReturn" or "void". */
    kind: text,
    at: bigint,
    device_id: text,
    matched_position: orNull(text),
    /** The first entry made so long after an unmatched return that its sale is taken not to exist. */
    no_match_position: orNull(text),
  },
  ['pharmacy_id', 'receipt_number', 'position', 'entry_id'],
  { indexes: [index('receipt_points_waiting', ['kind', 'at'])] },
)

/** The stock items of every unseen return, whose batches are known only once its sale is. */
export const returnItems = table('return_items', { stock_item_id: text, position: text, entry_id: text }, [
  'stock_item_id',
  'position',
  'entry_id',
])
