/**
 * PCs that are apart sell from the same shelf, and an entry may be heard of long after those that follow it. What the
 * records say of a stock item beyond its entries is therefore worked out anew, from the first position that changed:
 *
 * 1. A batch that fell below zero is covered from other batches, while the stock item as a whole still held something.
 * 2. An approved count is corrected by what moved before the counting and was heard of too late.
 * 3. A sale that took a counted stock item below zero is flagged, where its own PC could not see it.
 * 4. What an unseen return put back lies in the batch that it belonged into at the time.
 *
 * All of it rests on what stands at or before the position of its entry, and so is the same on every PC in the end.
 */
import { sql } from 'kysely'
import { isDatabaseFailure } from '../../database/failure.ts'
import { prepared } from '../../database/prepared.ts'
import { remembered } from '../../database/remembered.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { byCodeUnits } from '../../log/position.ts'
import { readEntry } from '../../log/reads.ts'
import { flagDerived } from '../../oversight/exceptions.ts'
import type { Sale } from '../../selling/sales/sales.ts'
import { dateOfUtc } from '../../vocabulary/calendar.ts'
import { type PickedInOrder, restockBatch } from '../batches/batches.ts'
import { type ApprovalLine, correctApproval, PARTS } from '../counts/count-corrections.ts'
import { firstCountOf } from '../counts/counted-stock-items.ts'
import {
  addHeld,
  type Held,
  type MovementRow,
  movementsFrom,
  readHeld,
  recordMovement,
  takeBackMovement,
} from '../stock-movements.ts'
import { type BatchesAt, readPastBatches } from './past-batches.ts'
import { openReallocations, planReallocation, reallocationId, reallocationsFrom } from './reallocations.ts'

export const missingId = (saleId: string, stockItemId: string): string => `missing:${saleId}:${stockItemId}`

/** The stock items that an entry moved, ascending. What else it touches, its own projection tells. */
export const stockItemsTouched = async (trx: Transaction, entry: Entry): Promise<string[]> =>
  isSale(entry)
    ? [...new Set(entry.payload.lines.map(({ stockItemId }) => stockItemId))].sort(byCodeUnits)
    : (await itemsMovedBy(trx, { entryId: entry.id })).map(({ stock_item_id }) => stock_item_id)

export const recomputeStockItem = async (trx: Transaction, stockItemId: string, from: string): Promise<void> => {
  const here = { stockItemId, position: from }
  const since = await movementsFrom(trx, here)
  const marks = await marksFrom(trx, here)
  if (since.length === 0 && marks.length === 0) return

  const held = await readHeld(trx, stockItemId)
  let total = 0
  for (const units of held.values()) total += units
  const move = (batchId: string | null, baseUnits: number) => {
    addHeld(held, batchId, baseUnits)
    total += baseUnits
  }
  for (const { batch_id, base_units } of since) move(batch_id, -base_units)

  const { moved = [], latesync = [], realloc = [] } = Object.groupBy(since, kindOf)
  for (const movement of latesync) await takeBackMovement(trx, movement)
  await deleteFlags(trx, here)
  const reallocations = openReallocations(trx, realloc.length > 0 ? await reallocationsFrom(trx, here) : [])

  let pastBatches: BatchesAt | undefined
  const batchesAt = async (position: string): Promise<PickedInOrder[]> => {
    pastBatches ??= await readPastBatches(trx, stockItemId)
    return pastBatches(position)
  }

  /** All that follows from one entry, once what it moved itself is counted in. */
  const follow = async (event: Event, entry: Entry, before: number): Promise<void> => {
    const { position, movements, approved } = event
    if (approved) {
      // The correction reads from the tables how things stood before the count.
      await reallocations.write(position)
      const corrections = await correctApproval(trx, stockItemId, approved, movements, entry, position)
      for (const { batchId, baseUnits } of corrections) move(batchId, baseUnits)
    }
    if (movements.length === 0) return
    if (total < 0) {
      if (before >= 0) await flagMissing(trx, stockItemId, entry, position, -total)
      return
    }
    if (!canCover(held)) return
    const covers = planReallocation(await batchesAt(position), held, dateOfUtc(entry.correctedTime))
    const place = (await stockItemsTouched(trx, entry)).indexOf(stockItemId)
    for (const [at, cover] of covers.entries()) {
      reallocations.plan({
        ...cover,
        entry_id: reallocationId(entry.id),
        part: PARTS * place + 2 * at,
        stock_item_id: stockItemId,
        at: entry.correctedTime,
        position,
      })
      move(cover.from_batch_id, cover.base_units)
      move(cover.to_batch_id, -cover.base_units)
    }
  }

  for (const event of eventsOf(moved, marks)) {
    const before = total
    if (event.unseenReturn) await restockAsOf(trx, stockItemId, event, await batchesAt(event.position))
    for (const { batch_id, base_units } of event.movements) move(batch_id, base_units)
    if (!event.approved && (total < 0 ? before < 0 : !canCover(held))) continue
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

/** What an entry means to the stock item. */
interface Event {
  readonly entryId: string
  readonly position: string
  readonly movements: MovementRow[]
  /** The line of a count that it approves, where no other approval of the count stands before it. */
  readonly approved: ApprovalLine | null
  readonly unseenReturn: boolean
}

/** In position order. Approvals and unseen returns may move nothing. */
const eventsOf = (movements: readonly MovementRow[], marks: readonly Mark[]): Event[] => {
  const events = new Map<string, Event>()
  for (const { entry_id: entryId, position, count_id: countId, line } of marks) {
    const approved = countId === null ? null : { countId, line }
    events.set(entryId, { entryId, position, movements: [], approved, unseenReturn: countId === null })
  }
  for (const movement of movements) {
    const { entry_id: entryId, position } = movement
    const event = events.get(entryId)
    if (event) event.movements.push(movement)
    else events.set(entryId, { entryId, position, movements: [movement], approved: null, unseenReturn: false })
  }
  return [...events.values()].sort((a, b) => byCodeUnits(a.position, b.position))
}

const kindOf = ({ entry_id }: MovementRow) => {
  if (entry_id.startsWith('realloc:')) return 'realloc'
  return entry_id.startsWith('latesync:') ? 'latesync' : 'moved'
}

const canCover = (held: Held): boolean => {
  let short = false
  let over = false
  for (const [batchId, units] of held) {
    if (batchId === null) continue
    short ||= units < 0
    over ||= units > 0
  }
  return short && over
}

const isSale = (entry: Entry): entry is Entry<Sale> => entry.type === 'sale'

/** Only where the sale's own PC did not see it: what that one recorded stands. */
const flagMissing = async (
  trx: Transaction,
  stockItemId: string,
  entry: Entry,
  position: string,
  missing: number,
): Promise<void> => {
  if (!isSale(entry)) return
  const counted = await firstCountOf(trx, stockItemId)
  if (counted === null || counted >= position) return
  const { saleId, receiptNumber, staffMemberId } = entry.payload
  if (await ownMissingStock.first(trx, { stockItemId, position, receiptNumber })) return
  await flagDerived(trx, missingId(saleId, stockItemId), entry, position, {
    kind: 'missingStock',
    staffMemberId,
    count: missing,
    receiptNumber,
    stockItemId,
    detail: 'afterSync',
  })
}

/** Puts what an unseen return brought back into the batch that it belonged into then, also as the return tells it. */
const restockAsOf = async (
  trx: Transaction,
  stockItemId: string,
  { entryId, position, movements }: Event,
  inPickingOrder: readonly PickedInOrder[],
): Promise<void> => {
  const entry = await readEntry(trx, entryId)
  if (!entry) return
  const batchId = restockBatch(inPickingOrder, dateOfUtc(entry.correctedTime))?.batchId ?? null
  for (const movement of movements.filter(({ batch_id }) => batch_id !== batchId)) {
    await takeBackMovement(trx, movement)
    movement.batch_id = batchId
    await recordMovement(
      trx,
      { entryId, part: movement.part, position },
      { stockItemId, batchId, baseUnits: movement.base_units },
    )
  }
  const { returnId } = entry.payload as { returnId: string }
  const returned = await linesOfReturn.first(trx, { returnId })
  const lines: { stockItemId: string; batchId: string | null }[] = returned ? JSON.parse(returned.lines) : []
  const wrong = lines.filter(line => line.stockItemId === stockItemId && line.batchId !== batchId)
  if (wrong.length === 0) return
  for (const line of wrong) line.batchId = batchId
  await setReturnLines(trx, { returnId, lines: JSON.stringify(lines) })
}

/** An approved count moves thousands of stock items one after another. */
const entryBehind = remembered<string, Entry | null>(
  () => 'last',
  readEntry,
  (entry, id) => entry?.id === id,
)

interface Here {
  stockItemId: string
  position: string
}

const itemsMovedBy = prepared((db, p: { entryId: string }) =>
  db
    .selectFrom('stock_movements')
    .select('stock_item_id')
    .distinct()
    .where('entry_id', '=', p.entryId)
    .where('sale_id', 'is', null)
    .orderBy('stock_item_id'),
)

/** The unseen returns, which have no count, and the lines of standing approvals. */
const marksFrom = prepared((db, p: Here) =>
  db
    .selectFrom('return_items')
    .select(['entry_id', 'position', sql<string | null>`null`.as('count_id'), sql<number>`0`.as('line')])
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.position)
    .unionAll(
      db
        .selectFrom('approval_items as item')
        .select(['entry_id', 'position', 'count_id', 'line'])
        .where('stock_item_id', '=', p.stockItemId)
        .where('position', '>=', p.position)
        .where(({ not, exists, selectFrom }) =>
          not(
            exists(
              selectFrom('stock_count_approvals as earlier')
                .select('earlier.entry_id')
                .whereRef('earlier.count_id', '=', 'item.count_id')
                .whereRef('earlier.position', '<', 'item.position'),
            ),
          ),
        ),
    ),
)

type Mark = Awaited<ReturnType<typeof marksFrom>>[number]

/** What was worked out before stands only if it is found again. */
const deleteFlags = prepared((db, p: Here) =>
  db
    .deleteFrom('exceptions')
    .where('position', '>=', p.position)
    .where('stock_item_id', '=', p.stockItemId)
    .where(({ or, eb }) =>
      or(['missing:%', 'latesync:%', 'problem:stock:%'].map(id => eb('entry_id', 'like', sql.lit(id)))),
    ),
)

/** It was recorded right after the sale. */
const ownMissingStock = prepared((db, p: Here & { receiptNumber: string }) =>
  db
    .selectFrom('exceptions')
    .select('entry_id')
    .where('position', '>', p.position)
    .where('kind', '=', 'missingStock')
    .where('receipt_number', '=', p.receiptNumber)
    .where('stock_item_id', '=', p.stockItemId)
    .where('entry_id', 'not like', sql.lit('missing:%')),
)

const linesOfReturn = prepared((db, p: { returnId: string }) =>
  db.selectFrom('sale_returns').select('lines').where('id', '=', p.returnId),
)

const setReturnLines = prepared((db, p: { returnId: string; lines: string }) =>
  db.updateTable('sale_returns').set({ lines: p.lines }).where('id', '=', p.returnId),
)
