import { sql } from 'kysely'
import { searchWords } from '../../catalogue/words.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { matchingIds } from '../../database/words.ts'
import { wordsToFind } from '../../vocabulary/lists.ts'
import { likePattern } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'

/**
 * The batches with stock on record, each with the name of its product. With a text, only those that it finds.
 *
 * The query begins with the batches that hold something: they are few, while all that ever came in grow with the years. Still
 * fewer expire from today on, or have an unknown expiry, emptied ones included. For those, `byExpiry` begins with the expiries.
 */
export const heldBatches = (db: Db, { pharmacyId, businessId }: Scope, text: unknown, { byExpiry = false } = {}) => {
  const batches = byExpiry
    ? db.selectFrom('batches as batch').crossJoin('batch_quantities as held')
    : db.selectFrom('batch_quantities as held').crossJoin('batches as batch')
  const matching = batches
    .crossJoin('stock_items as item')
    .leftJoin('catalogue_products as listed', 'listed.id', 'item.product_id')
    .leftJoin('products as local', join =>
      join
        .onRef('local.id', '=', 'item.stocked_for')
        .on('local.business_id', '=', businessId)
        .on('listed.id', 'is', null),
    )
    .select(['batch.id', 'batch.stock_item_id', 'batch.batch_number', 'batch.expiry', 'batch.pack_level'])
    .select(['batch.base_units_per_pack', 'batch.cost_per_pack', 'held.quantity', 'item.product_id'])
    .select(({ fn, val }) => [
      fn.coalesce('local.name', 'listed.name', val('')).as('name'),
      fn.coalesce('local.strength', 'listed.strength').as('strength'),
      fn.coalesce('local.base_unit', 'listed.base_unit', val('')).as('base_unit'),
    ])
    // Written as in the condition of `batch_quantities_held`: SQLite uses that index only then.
    .where('held.holds', '=', sql.lit(1))
    .where('held.quantity', '>', 0)
    .whereRef('batch.id', '=', 'held.batch_id')
    .whereRef('batch.stock_item_id', '=', 'held.stock_item_id')
    .whereRef('item.id', '=', 'batch.stock_item_id')
    .where('item.pharmacy_id', '=', pharmacyId)
  const words = wordsToFind(searchWords(text))
  if (words.length === 0) return matching
  const number = String(text).trim().toLocaleLowerCase('en')
  return matching.where(({ or, eb }) =>
    or([
      eb('listed.id', 'in', matchingIds(db, 'catalogue_words', words)),
      eb('local.id', 'in', matchingIds(db, 'product_words', words)),
      eb(sql`lower(batch.batch_number)`, 'like', likePattern('', number)),
    ]),
  )
}

/**
 * The batches with stock that expired before the day. Begins with whichever are fewer: all that ever expired, or all that hold
 * something.
 */
export const expiredBatches = async (db: Db, scope: Scope, text: unknown, day: string) => {
  const { expired, held } = (await howMany.first(db, { day }))!
  return heldBatches(db, scope, text, { byExpiry: Number(expired) < Number(held) }).where('batch.expiry', '<', day)
}

const howMany = prepared((db, p: { day: string }) =>
  db.selectNoFrom(({ fn, selectFrom }) => [
    selectFrom('batches').select(fn.countAll<number>().as('expired')).where('expiry', '<', p.day).as('expired'),
    selectFrom('batch_quantities').select(fn.countAll<number>().as('held')).where('holds', '=', sql.lit(1)).as('held'),
  ]),
)
