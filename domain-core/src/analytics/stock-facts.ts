/**
 * What stock was worth at each movement and at the close of each day. A day is a calendar day in the country's time zone.
 * A cost rate is per base unit, a million times as large, so that it stays a whole number; null is a cost not known.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'

/**
 * One row for each stock movement, in the order of positions. The rows of one stock item are found through its stock movements,
 * which lie together.
 */
export const factStockMovements = table(
  'fact_stock_movements',
  {
    entry_id: text,
    part: integer,
    position: text,
    pharmacy_id: text,
    stock_item_id: text,
    batch_id: orNull(text),
    base_units: bigint,
    at: bigint,
    day: text,
    reason: text,
    staff_member_id: orNull(text),
    cost_value: orNull(bigint),
    rate_after: orNull(bigint),
    /** 1 while its movement is taken back, and its costs and days are not worked out again yet. */
    taken_back: integer,
  },
  ['position', 'part', 'entry_id'],
  {
    indexes: [
      index('fact_stock_movements_taken_back', ['stock_item_id'], 'taken_back = 1'),
      // Without sales, so that a sale doesn't have to write it.
      index('fact_stock_movements_item_reason', ['stock_item_id', 'reason', 'day', 'position'], "reason <> 'sale'"),
    ],
  },
)

/** Stock movements with their facts. To find those of a stock item, ask for `moved.stock_item_id`. */
export const factsOfMoved = (db: Db) =>
  db
    .selectFrom('stock_movements as moved')
    .innerJoin('fact_stock_movements as fact', join =>
      join
        .onRef('fact.position', '=', 'moved.position')
        .onRef('fact.part', '=', 'moved.part')
        .onRef('fact.entry_id', '=', 'moved.entry_id'),
    )

/** Only days on which something moved. For any other day, the close of the last one before it holds. */
export const factStockItemDays = table(
  'fact_stock_item_days',
  {
    pharmacy_id: text,
    stock_item_id: text,
    day: text,
    on_hand: bigint,
    unexpired: bigint,
    next_expiry: orNull(text),
    /** The least that was held at any moment of the day, its start included. */
    lowest: bigint,
    out_of_stock: integer,
    rate: orNull(bigint),
    stock_value: orNull(bigint),
    /** The least position among the day's own movements: they are found from there on. */
    first_position: text,
    /** The greatest position up to that day: the rate is the one after it. Never less than on the day before. */
    last_position: text,
    /**
     * JSON list of `[batchId, baseUnits]` at the day's end, without batches that hold nothing. The id is null for stock outside
     * any batch. With it the next day needs no earlier one.
     */
    batches: text,
  },
  ['stock_item_id', 'day'],
  { rows: 'asMade', indexes: [index('fact_stock_item_days_low', ['stock_item_id', 'day'], 'on_hand <= 0')] },
)

/** What the column `batches` of a day tells. */
export const heldAtClose = (batches: string): [batchId: string | null, units: number][] => JSON.parse(batches)
