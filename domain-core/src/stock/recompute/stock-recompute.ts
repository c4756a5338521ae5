/**
 * Works out anew what follows from a stock item's entries, from the first position that changed. PCs that are apart sell from
 * the same shelf, and an entry may come to this PC long after entries with later positions.
 *
 * 1. A batch that fell below zero is covered from other batches, while the stock item as a whole still has stock:
 *    reallocations.ts.
 * 2. An approved count is corrected by what moved before the counting and came too late: count-corrections.ts.
 * 3. A sale that took a counted stock item below zero is flagged, if its own PC could not see that: missing-stock.ts.
 * 4. What an unseen return put back is moved to the batch that it belonged into at the time: unseen-restock.ts.
 *
 * All of it rests on what stands at or before the position of its entry, and so is the same on every PC in the end.
 */
import { sql } from 'kysely'
import { isDatabaseFailure } from '../../database/failure.ts'
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { entryBehind } from '../../log/reads.ts'
import { flagDerived } from '../../oversight/exceptions.ts'
import { correctApproval } from '../counts/count-corrections.ts'
import { movementsFrom, readHeld, takeBackMovement } from '../stock-movements.ts'
import { type Event, eventsOf, marksFrom, workedOutBy } from './events.ts'
import { flagMissing } from './missing-stock.ts'
import { type BatchesAt, readPastBatches } from './past-batches.ts'
import { openReallocations, reallocationsFrom } from './reallocations.ts'
import { openShelf } from './shelf.ts'
import { restockAsOf } from './unseen-restock.ts'

export const recomputeStockItem = async (trx: Transaction, stockItemId: string, from: string): Promise<void> => {
  const here = { stockItemId, position: from }
  const since = await movementsFrom(trx, here)
  const marks = await marksFrom(trx, here)
  if (since.length === 0 && marks.length === 0) return

  // Takes back all movements since, which leaves the shelf as it was then.
  const shelf = openShelf(await readHeld(trx, stockItemId))
  for (const { batch_id, base_units } of since) shelf.move(batch_id, -base_units)

  const { entries = [], corrections = [], reallocations: known = [] } = Object.groupBy(since, workedOutBy)
  for (const movement of corrections) await takeBackMovement(trx, movement)
  await deleteFlags(trx, here)
  const reallocations = openReallocations(trx, known.length > 0 ? await reallocationsFrom(trx, here) : [])

  let pastBatches: BatchesAt | undefined
  const batchesAt = async (position: string) => {
    pastBatches ??= await readPastBatches(trx, stockItemId)
    return pastBatches(position)
  }

  /** Works out what follows from an entry, once its own movements are counted in. */
  const follow = async ({ position, movements, approved }: Event, entry: Entry, before: number): Promise<void> => {
    if (approved) {
      // The correction reads from the tables how things stood before the count.
      await reallocations.write(position)
      shelf.moveAll(await correctApproval(trx, stockItemId, approved, movements, entry, position))
    }
    if (movements.length === 0) return
    if (shelf.total < 0 && before >= 0) await flagMissing(trx, stockItemId, entry, position, -shelf.total)
    if (!shelf.canCover()) return
    shelf.moveAll(await reallocations.cover({ stockItemId, position, entry }, shelf.held, await batchesAt(position)))
  }

  for (const event of eventsOf(entries, marks)) {
    const before = shelf.total
    if (event.unseenReturn) await restockAsOf(trx, stockItemId, event, await batchesAt(event.position))
    for (const { batch_id, base_units } of event.movements) shelf.move(batch_id, base_units)
    const fellBelowZero = shelf.total < 0 && before >= 0
    if (!event.approved && !fellBelowZero && !shelf.canCover()) continue
    const entry = await entryBehind(trx, event.entryId)
    if (!entry) continue
    try {
      await follow(event, entry, before)
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
      await flagDerived(trx, `problem:stock:${entry.id}:${stockItemId}`, entry, event.position, {
        kind: 'mergeProblem',
        subject: 'stock',
        detail: entry.type,
        stockItemId,
      })
    }
  }
  await reallocations.write()
}

/** Deletes the exceptions that were worked out before. Those that still hold are found again. */
const deleteFlags = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .deleteFrom('exceptions')
    .where('position', '>=', p.position)
    .where('stock_item_id', '=', p.stockItemId)
    .where(({ or, eb }) =>
      or(['missing:%', 'latesync:%', 'problem:stock:%'].map(id => eb('entry_id', 'like', sql.lit(id)))),
    ),
)
