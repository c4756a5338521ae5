/**
 * PCs that are apart may sell the same batch twice. Once their entries meet, the units are taken from the batches that
 * had them.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'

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

/** The stock items whose stock an applied entry may have changed, each once. */
export const stockItemsTouched = async (trx: Transaction, entry: Entry): Promise<string[]> =>
  (await movedBy(trx, { entryId: entry.id })).map(({ stock_item_id }) => stock_item_id)

const movedBy = prepared((db, p: { entryId: string }) =>
  db.selectFrom('stock_movements').select('stock_item_id').distinct().where('entry_id', '=', p.entryId),
)
