/**
 * Turns a count into movements of batches. Units that are missing on the shelf come off the batches that would be sold first.
 * Units that are too many go onto the last batch that hasn't expired, or into a new one if there is none.
 */
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { END } from '../../log/position.ts'
import { fields, isCount, isText, orNone } from '../../projections/payload-fields.ts'
import { isCalendarDate, isExpired } from '../../vocabulary/calendar.ts'
import { isChange, isPrice } from '../../vocabulary/ceilings.ts'
import { byPickingOrder, makeBatch, type NewBatch, type PickedInOrder } from '../batches/batches.ts'
import { type Held, recordMovement } from '../stock-movements.ts'

export interface HeldBatch extends PickedInOrder {
  /** It may be below zero. */
  quantity: number
}

export interface HeldStock {
  /** In picking order. */
  batches: HeldBatch[]
  unbatched: number
  total: number
}

export interface BatchMovement {
  /** Null for stock outside any batch. */
  batchId: string | null
  baseUnits: number
}

/** A batch that a count found. */
export type FoundBatch = Omit<NewBatch, 'stockItemId' | 'sourceId'>

export const isBatchMovement = fields<BatchMovement>({ batchId: orNone(isText), baseUnits: isChange })

export const isFoundBatch = fields<FoundBatch>({
  batchId: isText,
  batchNumber: orNone(isText),
  expiry: orNone(isCalendarDate),
  packLevel: isText,
  baseUnitsPerPack: isCount,
  costPerPack: orNone(isPrice),
})

/** Turns the quantities of a stock item, as they are or were, into its batches with their present numbers and expiries. */
export const batchesHeld = async (db: Db, held: Held): Promise<HeldStock> => {
  const unbatched = held.get(null) ?? 0
  const ids = [...held.keys()].filter(id => id !== null)
  const known = new Map((ids.length === 0 ? [] : await batchesOf(db, {}, ids)).map(batch => [batch.batchId, batch]))
  const batches = ids.map((batchId): HeldBatch => {
    // A sale from a batch may come to this PC before the batch's delivery.
    const batch = known.get(batchId) ?? { batchId, batchNumber: null, expiry: null }
    return { ...batch, quantity: held.get(batchId) ?? 0 }
  })
  const total = batches.reduce((sum, { quantity }) => sum + quantity, unbatched)
  return { batches: batches.sort(byPickingOrder), unbatched, total }
}

/** Adds the stock item's batches that were sold out by the position, or by now. */
export const withEmptied = async (
  db: Db,
  stockItemId: string,
  batches: readonly HeldBatch[],
  position = END,
): Promise<HeldBatch[]> => {
  const holding = new Set(batches.map(({ batchId }) => batchId))
  const all = await batchesBefore(db, { stockItemId, position })
  const emptied = all.filter(({ batchId }) => !holding.has(batchId)).map(batch => ({ ...batch, quantity: 0 }))
  return [...batches, ...emptied].sort(byPickingOrder)
}

/**
 * Works out the movements that bring the batches, given in picking order, to what was counted of all of them together.
 * `surplus` is what is left over when all of them have expired by the day, or there is none.
 */
export const settle = (
  batches: readonly HeldBatch[],
  target: number,
  day: string,
): { movements: BatchMovement[]; surplus: number } => {
  const left = batches.map(({ quantity }) => Math.max(quantity, 0))
  let excess = left.reduce((sum, quantity) => sum + quantity, -target)
  for (const [at, quantity] of left.entries()) {
    const given = Math.max(Math.min(quantity, excess), 0)
    left[at] = quantity - given
    excess -= given
  }
  const last = batches.findLastIndex(({ expiry }) => !isExpired(expiry, day))
  if (excess < 0 && last >= 0) {
    left[last]! -= excess
    excess = 0
  }
  const movements = batches.map(({ batchId, quantity }, at) => ({ batchId, baseUnits: left[at]! - quantity }))
  return { movements: movements.filter(({ baseUnits }) => baseUnits !== 0), surplus: -excess }
}

/** Takes away what is on record outside any batch, since on the shelf all stock lies in some batch. */
export const clearUnbatched = (unbatched: number): BatchMovement[] =>
  unbatched === 0 ? [] : [{ batchId: null, baseUnits: -unbatched }]

/** A batch for units of which nobody knows when they came in. It is kept in the smallest pack. */
export const unknownBatch = (batchId: string, packLevels: readonly PackLevel[]): FoundBatch => {
  const [first, ...others] = packLevels
  const smallest = others.reduce((least, level) => (least && level.baseUnits >= least.baseUnits ? least : level), first)
  const { name, baseUnits } = smallest ?? { name: '', baseUnits: 1 }
  return { batchId, batchNumber: null, expiry: null, packLevel: name, baseUnitsPerPack: baseUnits, costPerPack: null }
}

/** Makes the batches that an entry found. They hold nothing until it is known that the entry stands. */
export const makeFoundBatches = async (
  trx: Transaction,
  found: readonly FoundBatch[],
  from: { stockItemId: string; sourceId: string; position: string },
): Promise<void> => {
  const { position, ...source } = from
  for (const batch of found) await makeBatch(trx, { ...batch, ...source }, position)
}

/** Records an entry's movements of one stock item. Its parts are numbered from `first` on; answers the next. */
export const moveBatches = async (
  trx: Transaction,
  { entryId, position }: { entryId: string; position: string },
  stockItemId: string,
  movements: readonly BatchMovement[],
  first = 0,
): Promise<number> => {
  for (const [at, { batchId, baseUnits }] of movements.entries()) {
    await recordMovement(trx, { entryId, part: first + at, position }, { stockItemId, batchId, baseUnits })
  }
  return first + movements.length
}

const batchesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('batches').select(['id as batchId', 'batch_number as batchNumber', 'expiry']).where('id', 'in', ids),
)

/** Only batches into which their own entry moved something. The others were found by a count that never stood. */
const batchesBefore = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('batch_origins as origin')
    .innerJoin('batches as batch', 'batch.id', 'origin.batch_id')
    .select(['batch.id as batchId', 'batch.batch_number as batchNumber', 'batch.expiry'])
    .where('origin.stock_item_id', '=', p.stockItemId)
    .where('origin.position', '<', p.position)
    .where(({ exists, selectFrom }) =>
      exists(
        selectFrom('stock_movements as first')
          .select('first.part')
          .where('first.stock_item_id', '=', p.stockItemId)
          .whereRef('first.position', '=', 'origin.position')
          .whereRef('first.batch_id', '=', 'origin.batch_id'),
      ),
    ),
)
