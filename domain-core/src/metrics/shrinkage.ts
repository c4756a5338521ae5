/** Stock that was lost, as far as counts and write-offs have told, beside what was sold. */
import { nextCalendarDate, startOfDay } from '../vocabulary/calendar.ts'
import { readChanges, type StockChange } from './adjustments.ts'
import { rowsOf } from './lines.ts'
import { asOfDay, isFull, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { soldIn } from './sales.ts'
import { shareOf } from './share.ts'
import { costNote } from './stock-parts.ts'

/**
 * Either `withheld` is set and all the numbers are null, or it is null and at least `units` is
 * given. Callers should look at it first, since null units do not mean that nothing was lost.
 */
export interface ShrinkageFigure {
  /** In base units; below zero when more was found than lost. */
  units: number | null
  /** Null in the form with quantities only, as are the next three. */
  cost: number | null
  /**
   * How many changes have no cost on record. They add nothing to `cost`, so above zero this tells
   * that the cost and the share are too low.
   */
  unknownCost: number | null
  sold: number | null
  share: number | null
  /** Why there is no figure: nobody counted anything in this many days. */
  withheld: { because: 'noStockCount'; windowDays: number; pharmacies: 1 } | null
}

const DAY_MS = 86_400_000

/** Whether anything was counted in the days up to the last one, or up to today if that is still to come. */
const isCounted = async (read: MetricRead): Promise<boolean> => {
  const { db, pharmacyId, timeZone, shrinkageWindowDays } = read
  const before = startOfDay(nextCalendarDate(asOfDay(read)), timeZone)
  // The window runs from here up to, but not including, the start of the day after the last one,
  // so the whole last day is in it. It goes back in steps of 24 hours, so after a clock change it
  // may not begin at midnight.
  const from = before - shrinkageWindowDays * DAY_MS
  // One approval is enough to answer the question, hence the limit of one row. The pharmacy is
  // found through the count, as the filter on it shows.
  const approval = await db
    .selectFrom('stock_count_approvals as made')
    .innerJoin('stock_counts as count', 'count.id', 'made.count_id')
    .select('made.entry_id')
    .where('count.pharmacy_id', '=', pharmacyId)
    .where('made.at', '>=', from)
    .where('made.at', '<', before)
    .limit(1)
    .executeTakeFirst()
  if (approval) return true
  // Asked only when there was no approval in the window. An entry for a counted stock item of this
  // pharmacy is taken as a count too.
  const first = await db
    .selectFrom('counted_stock_items as made')
    .innerJoin('stock_items as item', 'item.id', 'made.stock_item_id')
    .select('item.id')
    .where('item.pharmacy_id', '=', pharmacyId)
    .where('made.at', '>=', from)
    .where('made.at', '<', before)
    .limit(1)
    .executeTakeFirst()
  return first !== undefined
}

const readShrinkage = async (read: MetricRead): Promise<MetricReading<ShrinkageFigure>> => {
  // Comes before all other reads, so without a count no changes or sales are fetched. The rows are
  // then empty where a breakdown was asked for and null where none was, and the total tells the
  // reason.
  if (!(await isCounted(read))) {
    const withheld = { because: 'noStockCount', windowDays: read.shrinkageWindowDays, pharmacies: 1 } as const
    const total = { units: null, cost: null, unknownCost: null, sold: null, share: null, withheld }
    return { total, rows: read.by === null ? null : [], leftOut: [] }
  }
  const full = isFull(read)
  const changes = await readChanges(read)
  // Sales are read for the full form alone. The zeros that stand in for them further down are not
  // shown in the other form, as figureOf returns before it uses them.
  const sales = full ? await soldIn(read) : null
  const figureOf = (those: readonly StockChange[], sold: number): ShrinkageFigure => {
    // The net of a change is below zero for a loss, so the sign is turned: -5 and +2 sum to -3,
    // which is 3 units lost. Subtracting from 0 keeps an even result at 0, where a plain minus
    // sign would make it -0.
    const units = 0 - sum(those.map(({ net }) => net))
    if (!full) return { units, cost: null, unknownCost: null, sold: null, share: null, withheld: null }
    // A change without a known cost counts as 0 here and is counted in unknownCost on the next
    // line.
    const cost = 0 - sum(those.map(({ cost }) => cost ?? 0))
    const unknownCost = those.filter(({ cost }) => cost === null).length
    return { units, cost, unknownCost, sold, share: shareOf(cost, sold), withheld: null }
  }
  // A day without changes gets an empty list and a day without sales gets 0, for which shareOf
  // gives null and not a division by zero.
  const byDay = Map.groupBy(changes, ({ day }) => day)
  return {
    total: figureOf(changes, sales?.total.amount ?? 0),
    rows: rowsOf(read, [], day => figureOf(byDay.get(day) ?? [], sales?.rows.get(day)?.amount ?? 0)),
    leftOut: full ? costNote(changes.map(({ net, cost }) => ({ units: Math.abs(net), unknown: cost === null }))) : [],
  }
}

export const shrinkage: Metric<ShrinkageFigure> = {
  summary: 'Stock that was lost, and what that is of the sales.',
  definition:
    'What approved stock counts and write-offs took off the stock on record in these days, less what counts found, at average cost, beside what was sold. What another PC had sold before a count is no loss once this is known. What an expiry check found missing is not in it. Where nothing was counted in the 90 days up to the last one, or as many as are asked for, there is no figure: nobody would know. Changes whose cost is not on record are told of apart. Without the permission to see costs and margins only base units are given.',
  breakdowns: ['day'],
  filters: [],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'cost',
  read: readShrinkage,
}
