/** Stock below zero on record: more was sold than ever came in or was counted. */
import { costOf } from '../analytics/cost-rate.ts'
import { readHeldStock } from '../analytics/lists/held-stock.ts'
import { nextCalendarDate, startOfDay } from '../vocabulary/calendar.ts'
import { addFields, asOfDay, isFull, type Metric, type MetricRead, type MetricReading } from './reading.ts'
import { costNote, itemsAsked, readingOf } from './stock-parts.ts'

/**
 * The same shape serves one stock item, a row and the total. A single item contributes 1 to
 * `stockItems`, so adding figures up also counts them.
 */
export interface MissingStockFigure {
  stockItems: number
  /** In base units. */
  short: number
  /** Null in the form with quantities only. */
  value: number | null
  /**
   * How many of the short stock items have no known cost. They add 0 to `value`, which is then too
   * low by their unknown worth. Null in the form with quantities only.
   */
  unknownCost: number | null
}

/**
 * Narrows the items asked for to those counted by the end of the day, reads what was held of them,
 * and turns each one below zero into a part that readingOf makes into the total and the rows.
 */
const readMissingStock = async (read: MetricRead): Promise<MetricReading<MissingStockFigure>> => {
  const { db, timeZone } = read
  const full = isFull(read)
  const day = asOfDay(read)
  // The bound is the start of the following day in the pharmacy's time zone, so a count made
  // during the day itself still qualifies its item.
  const counted = await db
    .selectFrom('counted_stock_items')
    .select('stock_item_id')
    .where('at', '<', startOfDay(nextCalendarDate(day), timeZone))
    .execute()
  const wasCounted = new Set(counted.map(item => item.stock_item_id))
  const items = (await itemsAsked(read)).filter(({ stockItemId }) => wasCounted.has(stockItemId))
  const held = await readHeldStock(
    db,
    day,
    items.map(({ stockItemId }) => stockItemId),
  )
  const parts = items.flatMap(({ stockItemId, productId }) => {
    // An item without a held entry is taken as zero on hand and so drops out below.
    const { onHand, rate } = held.get(stockItemId) ?? { onHand: 0, rate: null }
    if (onHand >= 0) return []
    const units = -onHand
    const value = costOf(units, rate)
    // With 12 units short and no cost, the full form gives `short` 12, `value` 0 and `unknownCost`
    // 1, and the quantities form gives null for both money fields.
    const money = full ? { value: value ?? 0, unknownCost: value === null ? 1 : 0 } : { value: null, unknownCost: null }
    return [
      {
        stockItemId,
        productId,
        units,
        unknown: full && value === null,
        figure: { stockItems: 1, short: units, ...money },
      },
    ]
  })
  // addFields takes its fields from `none` and keeps null where `none` has null, so this must
  // follow the same form as the parts. When nothing is short, the full total is all zeros.
  const money = full ? 0 : null
  const none = { stockItems: 0, short: 0, value: money, unknownCost: money }
  return readingOf(read, parts, {
    add: (figures: readonly MissingStockFigure[]) => addFields(none, figures),
    notes: costNote,
  })
}

export const missingStock: Metric<MissingStockFigure> = {
  summary: 'Stock items of which more was sold than there was on record, and by how much.',
  definition:
    'Stock items that were counted once and stood below zero at the end of the last day, or stand there now if it is still to come, at their average cost. Those whose cost is not on record are told of apart. Without the permission to see costs and margins only items and base units are given. Without names, rows by product leave out medicine that was ever dispensed; the total keeps it.',
  breakdowns: ['product', 'stockItem'],
  filters: ['product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'cost',
  read: readMissingStock,
}
