/**
 * A batch is what came in together of a stock item, with one expiry and one cost.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

/** Batch number and expiry are the standing ones, after every correction. */
export const batches = table(
  'batches',
  {
    id: text,
    stock_item_id: text,
    /** The delivery, or the entry of the count that found it. */
    source_id: text,
    batch_number: orNull(text),
    expiry: orNull(text),
    pack_level: text,
    base_units_per_pack: bigint,
    cost_per_pack: orNull(bigint),
  },
  ['id'],
  { indexes: [index('batches_stock_item', ['stock_item_id']), index('batches_expiry', ['expiry'])] },
)

/** Each batch as it was first made, which no correction changes. */
export const batchOrigins = table(
  'batch_origins',
  { batch_id: text, stock_item_id: text, position: text, batch_number: orNull(text), expiry: orNull(text) },
  ['batch_id'],
  { indexes: [index('batch_origins_item', ['stock_item_id', 'position'])] },
)
