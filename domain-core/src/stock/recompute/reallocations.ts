/**
 * A batch may fall below zero while the stock item still has stock. Then the units were really taken from another batch, and
 * the records are changed to say so.
 */
import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { dateOfUtc, isExpired } from '../../vocabulary/calendar.ts'
import type { PickedInOrder } from '../batches/batches.ts'
import { PARTS } from '../counts/count-corrections.ts'
import { type Movement, type MovementRow, recordMovement, takeBackMovement } from '../stock-movements.ts'
import { stockItemsMoved } from './events.ts'

/** Units that one batch gives to another, at the entry that took the other below zero. */
export const batchReallocations = table(
  'batch_reallocations',
  {
    /** "realloc:" and the id of the entry whose batches were changed. */
    entry_id: text,
    /** Its movements are this part and the next. */
    part: integer,
    stock_item_id: text,
    /** The batch that fell below zero: the units are put back into it. */
    from_batch_id: text,
    /** The batch that gives them. */
    to_batch_id: text,
    base_units: bigint,
    at: bigint,
    position: text,
  },
  ['entry_id', 'part'],
  { indexes: [index('batch_reallocations_item', ['stock_item_id', 'position'])] },
)

export type Reallocation = Row<typeof batchReallocations>

const reallocationId = (entryId: string): string => `realloc:${entryId}`

/** By batch. */
type Quantities = ReadonlyMap<string | null, number>

type Cover = Pick<Reallocation, 'from_batch_id' | 'to_batch_id' | 'base_units'>

/**
 * Works out which batches give to those below zero. Expired ones give only what the others can't. What no batch can give stays
 * below zero.
 */
const planCovers = (inPickingOrder: readonly PickedInOrder[], held: Quantities, day: string): Cover[] => {
  const left = new Map(inPickingOrder.map(({ batchId }) => [batchId, held.get(batchId) ?? 0]))
  const giving = inPickingOrder.filter(({ batchId }) => left.get(batchId)! > 0)
  const donors = [false, true].flatMap(last => giving.filter(({ expiry }) => isExpired(expiry, day) === last))
  const covers: Cover[] = []
  for (const { batchId: short } of inPickingOrder) {
    if (left.get(short)! >= 0) continue
    for (const { batchId: donor } of donors) {
      const units = Math.min(-left.get(short)!, left.get(donor)!)
      if (units <= 0) continue
      left.set(short, left.get(short)! + units)
      left.set(donor, left.get(donor)! - units)
      covers.push({ from_batch_id: short, to_batch_id: donor, base_units: units })
    }
  }
  return covers
}

/**
 * Plans the reallocations of a stock item, and then writes them. Those that are on record as planned already are left alone.
 */
export const openReallocations = (trx: Transaction, onRecord: readonly Reallocation[]) => {
  const nameOf = ({ entry_id, part }: Reallocation) => `${entry_id} ${part}`
  const stored = new Map(onRecord.map(one => [nameOf(one), one]))
  const planned: Reallocation[] = []

  const drop = async (one: Reallocation): Promise<void> => {
    stored.delete(nameOf(one))
    await deleteReallocation(trx, one)
    for (const movement of movementsOf(one)) await takeBackMovement(trx, movement)
  }

  return {
    /** Plans what covers the batches that are below zero after the entry, and answers the movements. */
    cover: async (
      { stockItemId, position, entry }: { stockItemId: string; position: string; entry: Entry },
      held: Quantities,
      inPickingOrder: readonly PickedInOrder[],
    ): Promise<Movement[]> => {
      const place = (await stockItemsMoved(trx, entry)).indexOf(stockItemId)
      const covers = planCovers(inPickingOrder, held, dateOfUtc(entry.correctedTime))
      const added = covers.map((cover, at) => ({
        ...cover,
        entry_id: reallocationId(entry.id),
        part: PARTS * place + 2 * at,
        stock_item_id: stockItemId,
        at: entry.correctedTime,
        position,
      }))
      planned.push(...added)
      return added.flatMap(movementsOf).map(({ batch_id: batchId, base_units: baseUnits }) => {
        return { stockItemId, batchId, baseUnits }
      })
    },

    /**
     * Writes what was planned, and deletes what is on record but wasn't planned again: all of it, or only what stands before a
     * position.
     */
    write: async (before?: string): Promise<void> => {
      const changed = planned.splice(0).filter(one => {
        const same = isSame(one, stored.get(nameOf(one)))
        if (same) stored.delete(nameOf(one))
        return !same
      })
      for (const one of [...stored.values()]) if (before === undefined || one.position < before) await drop(one)
      for (const one of changed) {
        await insertReallocation(trx, one)
        for (const { entry_id: entryId, part, position, ...moved } of movementsOf(one)) {
          const { stock_item_id: stockItemId, batch_id: batchId, base_units: baseUnits } = moved
          await recordMovement(trx, { entryId, part, position }, { stockItemId, batchId, baseUnits })
        }
      }
    },
  }
}

const isSame = (one: Reallocation, other: Reallocation | undefined): boolean =>
  other !== undefined &&
  one.from_batch_id === other.from_batch_id &&
  one.to_batch_id === other.to_batch_id &&
  one.base_units === other.base_units

/** Into the batch that was short, and out of the one that gave. */
const movementsOf = ({ entry_id, part, stock_item_id, position, ...of }: Reallocation): MovementRow[] => {
  const place = { entry_id, stock_item_id, position, sale_id: null }
  return [
    { ...place, part, batch_id: of.from_batch_id, base_units: of.base_units },
    { ...place, part: part + 1, batch_id: of.to_batch_id, base_units: -of.base_units },
  ]
}

export const reallocationsFrom = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('batch_reallocations')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.position),
)

const insertReallocation = prepared((db, row: Reallocation) => db.insertInto('batch_reallocations').values(row))

const deleteReallocation = prepared((db, p: Reallocation) =>
  db.deleteFrom('batch_reallocations').where('entry_id', '=', p.entry_id).where('part', '=', p.part),
)
