/**
 * PCs that are apart may sell the same batch twice. Once their entries meet, the units are taken from the batches that
 * had them.
 */
import { bigint, index, integer, table, text } from '../database/table.ts'

/** Units moved from one batch to another, at the entry that took the first below zero. */
export const batchReallocations = table(
  'batch_reallocations',
  {
    /** "realloc:" and the id of the entry whose batches were changed. */
    entry_id: text,
    /** Its movements are this part and the next. */
    part: integer,
    stock_item_id: text,
    /** The batch that fell below zero: the units are put back into it. */
    from_batch_id: text,
    to_batch_id: text,
    base_units: bigint,
    at: bigint,
    position: text,
  },
  ['entry_id', 'part'],
  { indexes: [index('batch_reallocations_item', ['stock_item_id', 'position'])] },
)
