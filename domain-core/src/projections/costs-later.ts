/**
 * Nobody needs a stock item's cost, or how its days closed, in order to sell. So after entries came in from other PCs both
 * are worked out later, once for each stock item, however many of the entries moved it.
 *
 * Until then new sales take the costs as they stand. They are costed again with the rest: the work begins at the earliest
 * position that isn't worked out.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Transaction } from '../database/tables.ts'
import { deleteMeta, readMeta, writeMeta } from '../log/core-meta.ts'
import { type DeferredStock, earliestOf } from './deferred.ts'

/** With the stock item's id behind it, its name in `core_meta`. */
const LEFT_META = 'costsLeft:'
const AFTER_ALL = 'costsLeft;'

/** As `DeferredStock`, but with the entry's id in place of the entry. */
export type CostsLeft = Omit<DeferredStock, 'entry'> & { entryId: string }

export const leaveCosts = async (trx: Transaction, stockItemId: string, next: CostsLeft): Promise<void> => {
  const known = await readMeta(trx, LEFT_META + stockItemId)
  const left = known === null ? next : earliestOf(JSON.parse(known) as CostsLeft, next)
  await writeMeta(trx, LEFT_META + stockItemId, JSON.stringify(left))
}

const firstLeft = prepared((db, _: object) =>
  db
    .selectFrom('core_meta')
    .selectAll()
    .where('key', '>=', sql.lit(LEFT_META))
    .where('key', '<', sql.lit(AFTER_ALL))
    .orderBy('key')
    .limit(sql.lit(1)),
)

/** Takes the next stock item off the list; null when none is left. */
export const takeCostsLeft = async (trx: Transaction): Promise<(CostsLeft & { stockItemId: string }) | null> => {
  const next = await firstLeft.first(trx, {})
  if (!next) return null
  await deleteMeta(trx, next.key)
  return { ...(JSON.parse(next.value) as CostsLeft), stockItemId: next.key.slice(LEFT_META.length) }
}

const forget = prepared((db, _: object) =>
  db.deleteFrom('core_meta').where('key', '>=', sql.lit(LEFT_META)).where('key', '<', sql.lit(AFTER_ALL)),
)

export const leaveNoCosts = async (trx: Transaction): Promise<void> => {
  await forget(trx, {})
}
