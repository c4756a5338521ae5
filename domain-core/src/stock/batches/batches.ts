/**
 * A batch is what came in together of a stock item, with one expiry and one cost.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'
import type { Actor } from '../../people/actor.ts'
import { isExpired } from '../../vocabulary/calendar.ts'
import { moveBatch } from '../stock-movements.ts'
import { syncBatch } from './batch-settings.ts'

/** With the batch numbers and expiries as they stand after every correction. */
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

/** A batch as sales and lists read it. */
export interface BatchView {
  batchId: string
  batchNumber: string | null
  expiry: string | null
  packLevel: string
  baseUnitsPerPack: number
  /** Missing when the signed-in person may not see costs. */
  costPerPack?: number | null
  quantity: number
  /** On the day that was asked for. A batch is still sold on the day it expires. */
  expired: boolean
}

export type PickedInOrder = Pick<BatchView, 'batchId' | 'batchNumber' | 'expiry'>

/** The order in which a sale takes batches: those without an expiry first, then by expiry, batch number and id. */
export const byPickingOrder = (a: PickedInOrder, b: PickedInOrder): number =>
  byCodeUnits(a.expiry ?? '', b.expiry ?? '') ||
  byCodeUnits(a.batchNumber ?? '', b.batchNumber ?? '') ||
  byCodeUnits(a.batchId, b.batchId)

/**
 * The batch that a sale's next line is taken from: the first that hasn't expired and has something left, else the first that
 * hasn't expired, which goes below zero. `taken` is what the sale's other lines take.
 */
export const pickBatch = <B extends Pick<BatchView, 'batchId' | 'quantity' | 'expired'>>(
  inPickingOrder: readonly B[],
  taken: ReadonlyMap<string, number>,
): B | null => {
  const sellable = inPickingOrder.filter(batch => !batch.expired)
  return sellable.find(({ batchId, quantity }) => quantity > (taken.get(batchId) ?? 0)) ?? sellable[0] ?? null
}

/**
 * The batch that stock of an unknown batch goes back into. It is one that hasn't expired if there is one, since good medicine
 * must not lie among the expired.
 */
export const restockBatch = <B extends PickedInOrder>(inPickingOrder: readonly B[], day: string): B | null =>
  inPickingOrder.find(({ expiry }) => !isExpired(expiry, day)) ?? inPickingOrder[0] ?? null

/** How much of a stock item may still be sold. */
export const sellableQuantity = (
  quantity: number,
  itsBatches: readonly Pick<BatchView, 'quantity' | 'expired'>[],
): number => {
  const expired = itsBatches.filter(batch => batch.expired).reduce((sum, batch) => sum + Math.max(batch.quantity, 0), 0)
  return Math.max(quantity - expired, 0)
}

/** Every batch that a stock item ever had, in picking order. */
export const readBatches = async (
  db: Db,
  stockItemId: string,
  day: string,
  viewer: Viewer = null,
): Promise<BatchView[]> =>
  (await allBatches(db, { stockItemId })).map(row => toBatchView(row, day, viewer)).sort(byPickingOrder)

/** The batches of a stock item whose quantity isn't zero, in picking order. They are few, however many there ever were. */
export const readHeldBatches = async (db: Db, stockItemId: string, day: string): Promise<BatchView[]> =>
  (await batchesHolding(db, { stockItemId })).map(row => toBatchView(row, day)).sort(byPickingOrder)

export interface NewBatch {
  batchId: string
  stockItemId: string
  /** The delivery, or the entry of the count that found it. */
  sourceId: string
  batchNumber: string | null
  expiry: string | null
  packLevel: string
  baseUnitsPerPack: number
  costPerPack: number | null
}

/** Makes a batch that holds nothing yet. Corrections that came to this PC before the batch are applied. */
export const makeBatch = async (trx: Transaction, batch: NewBatch, position: string): Promise<void> => {
  await insertBatch(trx, batch)
  await insertOrigin(trx, { ...batch, position })
  await moveBatch(trx, { ...batch, baseUnits: 0 })
  await syncBatch(trx, batch.batchId)
}

/** The position of the entry that made the first of these batches; null when none of them is known. */
export const firstOriginOf = async (db: Db, batchIds: readonly string[]): Promise<string | null> =>
  (await originsOf(db, {}, batchIds)).map(({ position }) => position).sort(byCodeUnits)[0] ?? null

const originsOf = preparedForTexts((db, _: object, batchIds) =>
  db.selectFrom('batch_origins').select('position').where('batch_id', 'in', batchIds),
)

/** Deletes a batch whose delivery is taken back. What other entries moved of it stays. */
export const forgetBatch = async (trx: Transaction, batchId: string): Promise<void> => {
  await deleteBatch(trx, { batchId })
  await deleteOrigin(trx, { batchId })
}

const deleteBatch = prepared((db, p: { batchId: string }) => db.deleteFrom('batches').where('id', '=', p.batchId))
const deleteOrigin = prepared((db, p: { batchId: string }) =>
  db.deleteFrom('batch_origins').where('batch_id', '=', p.batchId),
)

const insertBatch = prepared((db, p: NewBatch) =>
  db.insertInto('batches').values({
    id: p.batchId,
    stock_item_id: p.stockItemId,
    source_id: p.sourceId,
    batch_number: p.batchNumber,
    expiry: p.expiry,
    pack_level: p.packLevel,
    base_units_per_pack: p.baseUnitsPerPack,
    cost_per_pack: p.costPerPack,
  }),
)

const insertOrigin = prepared((db, p: NewBatch & { position: string }) =>
  db.insertInto('batch_origins').values({
    batch_id: p.batchId,
    stock_item_id: p.stockItemId,
    position: p.position,
    batch_number: p.batchNumber,
    expiry: p.expiry,
  }),
)

const batchesWithQuantity = (db: Db) =>
  db
    .selectFrom('batch_quantities as held')
    .innerJoin('batches as batch', join =>
      join.onRef('batch.id', '=', 'held.batch_id').onRef('batch.stock_item_id', '=', 'held.stock_item_id'),
    )
    .select(['batch.id', 'batch.batch_number', 'batch.expiry', 'batch.pack_level'])
    .select(['batch.base_units_per_pack', 'batch.cost_per_pack', 'held.quantity'])

const allBatches = prepared((db, p: { stockItemId: string }) =>
  batchesWithQuantity(db).where('batch.stock_item_id', '=', p.stockItemId),
)

const batchesHolding = prepared((db, p: { stockItemId: string }) =>
  batchesWithQuantity(db).where('held.stock_item_id', '=', p.stockItemId).where('held.holds', '=', sql.lit(1)),
)

export type BatchWithQuantity = Omit<Row<typeof batches>, 'stock_item_id' | 'source_id'> & { quantity: number }

/** The signed-in person, if any. */
type Viewer = Pick<Actor, 'permissions'> | null

export const toBatchView = (row: BatchWithQuantity, day: string, viewer: Viewer = null): BatchView => ({
  batchId: row.id,
  batchNumber: row.batch_number,
  expiry: row.expiry,
  packLevel: row.pack_level,
  baseUnitsPerPack: row.base_units_per_pack,
  ...(viewer?.permissions.has('viewCostsAndMargins') && { costPerPack: row.cost_per_pack }),
  quantity: row.quantity,
  expired: isExpired(row.expiry, day),
})
