/** How much there was of each stock item at the end of a day, and how much of that had not expired. */
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns } from '../../database/turns.ts'
import { isExpired } from '../../vocabulary/calendar.ts'
import { heldAtClose } from '../stock-facts.ts'

export interface HeldStock {
  /** The day on which it first moved. */
  firstMoved: string
  /** Below zero after selling more than there was. */
  onHand: number
  /** Never more than is on hand: what was sold before its delivery was recorded is taken off no batch. */
  unexpired: number
  rate: number | null
  /** What each batch held, to be read by `heldAtClose`. */
  batches: string
}

/** How many stock items are read in one question, for which a sale waits. */
const ITEMS = 100

/** Leaves out stock items that had not moved by that day. */
export const readHeldStock = async (
  db: Db,
  day: string,
  stockItemIds: readonly string[],
): Promise<Map<string, HeldStock>> => {
  const closes = await inTurns(stockItemIds, ITEMS, part => closesOf(db, { day }, part))
  // The stock items with a batch that has expired since they last moved.
  const lapsed = closes.filter(({ next_expiry }) => isExpired(next_expiry, day))
  const batchIds = lapsed.flatMap(({ batches }) => heldAtClose(batches).flatMap(([batchId]) => batchId ?? []))
  const expired = new Set((await inTurns(batchIds, ITEMS, part => expiredOf(db, { day }, part))).map(({ id }) => id))
  return new Map(
    closes.map(close => {
      const { stock_item_id, first_day, on_hand: onHand, rate, batches } = close
      const unexpired = isExpired(close.next_expiry, day) ? unitsWithout(expired, batches) : close.unexpired
      const inDate = Math.max(0, Math.min(unexpired, onHand))
      return [stock_item_id, { firstMoved: first_day ?? day, onHand, unexpired: inDate, rate, batches }]
    }),
  )
}

const unitsWithout = (expired: ReadonlySet<string | null>, batches: string): number =>
  heldAtClose(batches).reduce((sum, [batchId, units]) => (expired.has(batchId) ? sum : sum + Math.max(units, 0)), 0)

/** How each stock item closed the last day on which it moved, up to the day given. */
const closesOf = preparedForTexts((db, p: { day: string }, stockItemIds) =>
  db
    .selectFrom('stock_items as item')
    .innerJoin('fact_stock_item_days as close', join =>
      join.onRef('close.stock_item_id', '=', 'item.id').on('close.day', '=', ({ selectFrom }) =>
        selectFrom('fact_stock_item_days as moved')
          .select(({ fn }) => fn.max('moved.day').as('day'))
          .whereRef('moved.stock_item_id', '=', 'item.id')
          .where('moved.day', '<=', p.day),
      ),
    )
    .select([
      'close.stock_item_id',
      'close.on_hand',
      'close.unexpired',
      'close.next_expiry',
      'close.rate',
      'close.batches',
    ])
    .select(({ selectFrom }) =>
      selectFrom('fact_stock_item_days as moved')
        .select(({ fn }) => fn.min('moved.day').as('day'))
        .whereRef('moved.stock_item_id', '=', 'item.id')
        .as('first_day'),
    )
    .where('item.id', 'in', stockItemIds),
)

const expiredOf = preparedForTexts((db, p: { day: string }, batchIds) =>
  db.selectFrom('batches').select('id').where('id', 'in', batchIds).where('expiry', '<', p.day),
)
