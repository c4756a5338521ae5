/**
 * Whatever comes into stock or leaves it is a movement; what is on the shelf is the sum of them.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'

/**
 * A row for each part of an entry. When an entry is replaced, its movements go and the quantities follow. A stock item's
 * movements lie together, as they are read.
 */
export const stockMovements = table(
  'stock_movements',
  {
    /** The entry; for a correction worked out later, "realloc:" or "latesync:" and the id of the entry corrected. */
    entry_id: text,
    part: integer,
    stock_item_id: text,
    /** Null for stock outside any batch. */
    batch_id: orNull(text),
    /** In is positive, out is negative. */
    base_units: bigint,
    position: text,
    /** The sale whose line of this part it is; null for all that is not sold. */
    sale_id: orNull(text),
  },
  ['stock_item_id', 'position', 'part', 'entry_id'],
  // A sale names its stock items itself, and has no page of it to write.
  { indexes: [index('stock_movements_entry', ['entry_id'], 'sale_id is null')] },
)

/** Always the sum of the stock item's movements, also below zero. */
export const stockItemQuantities = table('stock_item_quantities', { stock_item_id: text, quantity: bigint }, [
  'stock_item_id',
])

/**
 * Always the sum of the stock item's movements of the batch, also below zero. Few of its batches still hold something. What
 * a broken PC moves of another stock item's batch changes nothing there.
 */
export const batchQuantities = table(
  'batch_quantities',
  {
    batch_id: text,
    stock_item_id: text,
    quantity: bigint,
    /** 1 while the quantity is not 0. An index by the quantity itself would be written with every sale. */
    holds: integer,
  },
  ['batch_id', 'stock_item_id'],
  { indexes: [index('batch_quantities_held', ['stock_item_id'], 'holds = 1')] },
)

/** What an entry moves: into stock is positive, out of it negative. */
export interface Movement {
  stockItemId: string
  /** Null for stock outside any batch. */
  batchId: string | null
  baseUnits: number
}

/** The id under which the movement stands, its number there from 0, and the position of its entry. */
export interface MovementPlace {
  entryId: string
  part: number
  position: string
  /** Of what a sale took, whose lines are its parts. */
  saleId?: string
}

/** Every movement goes through here, so that quantities are always their sums. */
export const recordMovement = async (trx: Transaction, place: MovementPlace, movement: Movement): Promise<void> => {
  await insertMovement(trx, {
    entry_id: place.entryId,
    part: place.part,
    stock_item_id: movement.stockItemId,
    batch_id: movement.batchId,
    base_units: movement.baseUnits,
    position: place.position,
    sale_id: place.saleId ?? null,
  })
  await moveStock(trx, movement)
  if (movement.batchId !== null) await moveBatch(trx, { ...movement, batchId: movement.batchId })
}

/**
 * Undoes what an entry moved, because another takes its place. Answers the stock items it touched, ascending: what
 * was worked out from them is to be worked out anew.
 */
export const takeBackMovements = async (trx: Transaction, entryId: string): Promise<string[]> => {
  const taken = await movementsOf(trx, { entryId })
  for (const movement of taken) await takeBackMovement(trx, movement)
  return [...new Set(taken.map(movement => movement.stock_item_id))].sort(byCodeUnits)
}

export const takeBackMovement = async (trx: Transaction, movement: Omit<MovementRow, 'sale_id'>): Promise<void> => {
  const { stock_item_id: stockItemId, batch_id: batchId, base_units } = movement
  await deleteMovement(trx, movement)
  await markTakenBack(trx, movement)
  await moveStock(trx, { stockItemId, baseUnits: -base_units })
  if (batchId !== null) await moveBatch(trx, { stockItemId, batchId, baseUnits: -base_units })
}

/** By batch, and under null outside any batch. What holds nothing is left out. */
export type Held = Map<string | null, number>

export const addHeld = (held: Held, batchId: string | null, baseUnits: number): void => {
  const quantity = (held.get(batchId) ?? 0) + baseUnits
  if (quantity === 0) held.delete(batchId)
  else held.set(batchId, quantity)
}

/** What a stock item holds now. */
export const readHeld = async (db: Db, stockItemId: string): Promise<Held> => {
  const held: Held = new Map()
  let unbatched = await readStockQuantity(db, stockItemId)
  for (const { batch_id, quantity } of await quantitiesByBatch(db, { stockItemId })) {
    held.set(batch_id, quantity)
    unbatched -= quantity
  }
  addHeld(held, null, unbatched)
  return held
}

export const readStockQuantity = async (db: Db, stockItemId: string): Promise<number> =>
  (await quantityOf.first(db, { stockItemId }))?.quantity ?? 0

/** Adds to what is on the shelf, or takes from it. A stock item gets its quantity with its first move, be it of nothing. */
export const moveStock = prepared((db, p: { stockItemId: string; baseUnits: number }) =>
  db
    .insertInto('stock_item_quantities')
    .values({ stock_item_id: p.stockItemId, quantity: p.baseUnits })
    .onConflict(conflict =>
      conflict.column('stock_item_id').doUpdateSet(({ eb, ref }) => ({
        quantity: eb('stock_item_quantities.quantity', '+', ref('excluded.quantity')),
      })),
    ),
)

/** The same for a batch alone. Whoever moves quantities without a movement sees to it that the sums stay right. */
export const moveBatch = async (trx: Transaction, moved: BatchMoved): Promise<void> => {
  await addToBatch(trx, moved)
  await markHolding(trx, moved)
}

interface BatchMoved {
  stockItemId: string
  batchId: string
  baseUnits: number
}

const markHolding = prepared((db, p: BatchMoved) =>
  db
    .updateTable('batch_quantities')
    .set({ holds: sql`1 - holds` })
    .where('batch_id', '=', p.batchId)
    .where('stock_item_id', '=', p.stockItemId)
    .where(sql<boolean>`(holds = 1) <> (quantity <> 0)`),
)

const addToBatch = prepared((db, p: BatchMoved) =>
  db
    .insertInto('batch_quantities')
    .values({ batch_id: p.batchId, stock_item_id: p.stockItemId, quantity: p.baseUnits, holds: 0 })
    .onConflict(conflict =>
      conflict.columns(['batch_id', 'stock_item_id']).doUpdateSet(({ eb, ref }) => ({
        quantity: eb('batch_quantities.quantity', '+', ref('excluded.quantity')),
      })),
    ),
)

export type MovementRow = Row<typeof stockMovements>

const insertMovement = prepared((db, row: MovementRow) => db.insertInto('stock_movements').values(row))

const movementsOf = prepared((db, p: { entryId: string }) =>
  db.selectFrom('stock_movements').selectAll().where('entry_id', '=', p.entryId).where('sale_id', 'is', null),
)

type MovementKey = Pick<MovementRow, 'stock_item_id' | 'position' | 'part' | 'entry_id'>

/** Its costs and the days after it are worked out again from there. */
const markTakenBack = prepared((db, p: MovementKey) =>
  db
    .updateTable('fact_stock_movements')
    .set({ taken_back: 1 })
    .where('position', '=', p.position)
    .where('part', '=', p.part)
    .where('entry_id', '=', p.entry_id),
)

const deleteMovement = prepared((db, p: MovementKey) =>
  db
    .deleteFrom('stock_movements')
    .where('stock_item_id', '=', p.stock_item_id)
    .where('position', '=', p.position)
    .where('part', '=', p.part)
    .where('entry_id', '=', p.entry_id),
)

/** Of one stock item, in position order. */
export const movementsFrom = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('stock_movements')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.position)
    .orderBy('position'),
)

const quantityOf = prepared((db, p: { stockItemId: string }) =>
  db.selectFrom('stock_item_quantities').select('quantity').where('stock_item_id', '=', p.stockItemId),
)

const quantitiesByBatch = prepared((db, p: { stockItemId: string }) =>
  db
    .selectFrom('batch_quantities')
    .select(['batch_id', 'quantity'])
    .where('stock_item_id', '=', p.stockItemId)
    .where('holds', '=', sql.lit(1)),
)
