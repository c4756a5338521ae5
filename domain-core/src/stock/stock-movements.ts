/**
 * Whatever comes into stock or leaves it is a movement; what is on the shelf is the sum of them.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'

/**
 * One row for each part of an entry. When an entry is taken back, its movements are deleted and the quantities corrected. The
 * key keeps a stock item's movements together, since they are read together.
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
    /** The sale, when this part is one of its lines; null for all other movements. */
    sale_id: orNull(text),
  },
  ['stock_item_id', 'position', 'part', 'entry_id'],
  // Without sales: an entry of a sale names its stock items, so its movements are found by the key, and the index isn't
  // written.
  { indexes: [index('stock_movements_entry', ['entry_id'], 'sale_id is null')] },
)

/** Always the sum of the stock item's movements, also below zero. */
export const stockItemQuantities = table('stock_item_quantities', { stock_item_id: text, quantity: bigint }, [
  'stock_item_id',
])

/**
 * Always the sum of the batch's movements, also below zero. The stock item is part of the key: if a broken PC moves a batch
 * under another stock item, the batch's own quantity stays right.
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

/** Names a movement: the id of its entry or correction, its number in it from 0, and the entry's position. */
export interface MovementPlace {
  entryId: string
  part: number
  position: string
  /** For a sale, whose lines are the parts. */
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
 * Undoes the movements of an entry that is taken back. Answers their stock items, sorted by id, which have to be worked out
 * anew.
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

/** Quantities by batch; what lies outside any batch is under null. Quantities of zero are left out. */
export type Held = Map<string | null, number>

export const addHeld = (held: Held, batchId: string | null, baseUnits: number): void => {
  const quantity = (held.get(batchId) ?? 0) + baseUnits
  if (quantity === 0) held.delete(batchId)
  else held.set(batchId, quantity)
}

/** How much a stock item holds now, by batch. */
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

/**
 * Adds to a stock item's quantity, or takes from it if `baseUnits` is below zero. The first call makes its row, even with 0.
 */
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

/** The same for a batch. Whoever calls either without recording a movement must keep the sums right. */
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

/** Marks the movement's fact, so that its costs and the days after it are worked out again from there. */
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

/** A stock item's movements from a position on, in their order. */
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
