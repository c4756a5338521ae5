/**
 * A stock item may be counted again, or a batch of it checked, while a count of it still waits for its approval. The latest
 * counting holds, in whatever order they are approved:
 *
 * 1. What another count or check has put right since a counting is taken as if it had been so before. So it isn't put right
 *    twice.
 * 2. A counting changes nothing once a later one is approved.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { END } from '../../log/position.ts'
import { addHeld, type Held, readHeld } from '../stock-movements.ts'
import { isStandingApproval, isStandingOpening } from './count-records.ts'

/**
 * Whether the row `moved` of a query was moved by an approved count, an opening count or an expiry check. Those that don't
 * stand have moved nothing.
 */
export const putsRight = sql<boolean>`(
  exists (select 1 from approval_items as approved
    where approved.stock_item_id = moved.stock_item_id and approved.position = moved.position)
  or exists (select 1 from opening_counts as opening
    where opening.stock_item_id = moved.stock_item_id and opening.position = moved.position)
  or exists (select 1 from expiry_checks as done where done.entry_id = moved.entry_id))`

/** What a stock item's counting is compared with when it is approved, now or at a position. */
export const heldWhenCounted = async (
  db: Db,
  stockItemId: string,
  countedAt: string,
  approvedAt = END,
): Promise<Held> => {
  const held = await readHeld(db, stockItemId)
  for (const { batch_id, base_units } of await movedSince(db, { stockItemId, countedAt, approvedAt })) {
    addHeld(held, batch_id, -base_units)
  }
  return held
}

interface Counting {
  stockItemId: string
  countedAt: string
  approvedAt: string
}

const movedSince = prepared((db, p: Counting) =>
  db
    .selectFrom('stock_movements as moved')
    .select(['moved.batch_id', 'moved.base_units'])
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '>=', p.countedAt)
    .where(({ or, eb, not }) => or([eb('moved.position', '>=', p.approvedAt), not(putsRight)])),
)

/** Answers whether a later counting of the stock item was approved first. */
export const isOutdated = async (db: Db, stockItemId: string, countedAt: string, approvedAt = END): Promise<boolean> =>
  (await laterCount.first(db, { stockItemId, countedAt, approvedAt })) !== undefined

const laterCount = prepared((db, p: Counting) =>
  db
    .selectFrom('approval_items as item')
    .innerJoin('stock_count_approvals as approval', 'approval.entry_id', 'item.entry_id')
    .innerJoin('count_line_history as line', join =>
      join.onRef('line.count_id', '=', 'item.count_id').onRef('line.stock_item_id', '=', 'item.stock_item_id'),
    )
    .select('item.position')
    .where('item.stock_item_id', '=', p.stockItemId)
    .where('item.position', '>', p.countedAt)
    .where('item.position', '<', p.approvedAt)
    .where('line.position', '>', p.countedAt)
    .whereRef('line.position', '<', 'item.position')
    .where(isStandingApproval)
    .unionAll(
      // An opening count is counted and approved at once.
      db
        .selectFrom('opening_counts as opening')
        .select('opening.position')
        .where('opening.stock_item_id', '=', p.stockItemId)
        .where('opening.position', '>', p.countedAt)
        .where('opening.position', '<', p.approvedAt)
        .where(isStandingOpening),
    ),
)
