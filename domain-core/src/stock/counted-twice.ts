/**
 * A stock item may be counted again while an earlier count of it still waits for its approval. The latest counting is the
 * one that holds, in whatever order they are approved:
 *
 * 1. What an earlier counting has put right since is taken as if it had stood so already: it isn't put right twice.
 * 2. A counting changes nothing once a later one is approved.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { END } from '../log/position.ts'
import { isStandingApproval } from './count-records.ts'
import { addHeld, type Held, stockBefore } from './stock-movements.ts'

export interface HeldWhenCounted {
  held: Held
  /** A later counting is approved. */
  outdated: boolean
}

/** With what a counting of a stock item is to be compared when it is approved: now, or at a position. */
export const heldWhenCounted = async (
  db: Db,
  stockItemId: string,
  countedAt: string,
  approvedAt = END,
): Promise<HeldWhenCounted> => {
  const held = await stockBefore(db, stockItemId, countedAt)
  const others = await approvedBetween(db, { stockItemId, countedAt, approvedAt })
  const outdated = others.some(other => other.counted_at !== null && other.counted_at > countedAt)
  for (const { position } of outdated ? [] : others) {
    for (const { batch_id, base_units } of await movedByCount(db, { stockItemId, position })) {
      addHeld(held, batch_id, base_units)
    }
  }
  return { held, outdated }
}

/** The counts that were approved after the counting, and when each had counted the stock item. */
const approvedBetween = prepared((db, p: { stockItemId: string; countedAt: string; approvedAt: string }) =>
  db
    .selectFrom('approval_items as item')
    .innerJoin('stock_count_approvals as approval', 'approval.entry_id', 'item.entry_id')
    .select('item.position')
    .select(({ selectFrom }) =>
      selectFrom('count_line_history as line')
        .select(({ fn }) => fn.max('line.position').as('counted_at'))
        .whereRef('line.count_id', '=', 'item.count_id')
        .whereRef('line.stock_item_id', '=', 'item.stock_item_id')
        .whereRef('line.position', '<', 'item.position')
        .as('counted_at'),
    )
    .where('item.stock_item_id', '=', p.stockItemId)
    .where('item.position', '>', p.countedAt)
    .where('item.position', '<', p.approvedAt)
    .where(isStandingApproval)
    .unionAll(
      // An opening count is counted and approved at once.
      db
        .selectFrom('opening_counts as opening')
        .select(['opening.position', 'opening.position as counted_at'])
        .where('opening.stock_item_id', '=', p.stockItemId)
        .where('opening.position', '>', p.countedAt)
        .where('opening.position', '<', p.approvedAt)
        .where(
          sql<boolean>`not exists (select 1 from opening_counts as earlier
            where earlier.stock_item_id = opening.stock_item_id and earlier.position < opening.position)`,
        ),
    ),
)

/** What a count's approval moved of a stock item, with the corrections of that. */
export const movedByCount = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('stock_movements')
    .select(['batch_id', 'base_units'])
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '=', p.position)
    // These follow from what was sold.
    .where('entry_id', 'not like', sql.lit('realloc:%')),
)
