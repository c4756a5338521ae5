/** What deliveries cost, each line at its own cost per pack, and whether that is more than before. */
import { sql } from 'kysely'
import { receiptCostOf } from '../analytics/cost-rate.ts'
import { textsOf } from '../database/dialect.ts'
import { addCalendarDays } from '../vocabulary/calendar.ts'
import { movedFor } from './movements.ts'
import type { Days } from './period.ts'
import { addFields, isFull, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { averageCostOf, shareOf } from './share.ts'
import { costNote, readingOf } from './stock-parts.ts'

/**
 * One delivered line gives a figure with `lines` at 1, and totals and rows are sums of these.
 * `averageCost` can't be added and is worked out again after each sum.
 */
export interface SupplierCostFigure {
  lines: number
  units: number
  /** The base units of lines with a cost on record. Null in the form with quantities only, as is all that follows. */
  costedUnits: number | null
  cost: number | null
  /** The average cost of a base unit, in millionths. */
  averageCost: number | null
}

/** The key of deliveries that named no supplier. */
export const NO_SUPPLIER = 'none'

/**
 * A row as the query gives it: the names must match the aliases in `COLUMNS`.
 */
interface DeliveryLine {
  stockItemId: string
  productId: string
  day: string
  supplier: string
  units: number
  costPerPack: number | null
  baseUnitsPerPack: number
}

/**
 * The aliases `batch` and `supplied` come from the joins in `deliveredIn`, so the two belong in
 * one query. The quotes keep the capitals in databases that would fold them.
 */
const COLUMNS = sql`item.id as "stockItemId", item.product_id as "productId", moved.day,
  coalesce(supplied.supplier_id, ${sql.lit(NO_SUPPLIER)}) as supplier, moved.base_units as units,
  batch.cost_per_pack as "costPerPack", batch.base_units_per_pack as "baseUnitsPerPack"`

/**
 * Gives the part of a query that follows the selected columns, ending inside its conditions, so
 * that callers can add more with `and`. The left join keeps deliveries without a supplier.
 */
const deliveredIn = (read: MetricRead, days: Days) => {
  const { supplier } = read.filters
  const delivered = movedFor(
    read,
    'delivery',
    days,
    sql`join batches as batch on batch.id = moved.batch_id
      left join supplier_movements as supplied on supplied.id = batch.source_id`,
  )
  // The supplier has to be filtered here, because `readingOf` filters by stock item and product
  // only. With a supplier asked for, deliveries that named none drop out, as null equals nothing
  // in SQL.
  return sql`${delivered} and moved.base_units > 0
    ${supplier === undefined ? sql`` : sql`and supplied.supplier_id = ${supplier}`}`
}

const deliveryLines = async (read: MetricRead): Promise<DeliveryLine[]> => {
  const { rows } = await sql<DeliveryLine>`select ${COLUMNS} ${deliveredIn(read, read.days)}`.execute(read.db)
  return rows
}

const readSupplierCost = async (read: MetricRead): Promise<MetricReading<SupplierCostFigure>> => {
  const full = isFull(read)
  const parts = (await deliveryLines(read)).map(line => {
    const cost = receiptCostOf(line.units, line.costPerPack, line.baseUnitsPerPack)
    // A line without a known cost adds no costed units either, so it can't pull the average down.
    // With 100 units for 3000 and 50 of unknown cost, a unit costs 30 and not 20.
    const costed = { costedUnits: cost === null ? 0 : line.units, cost: cost ?? 0 }
    const money = full ? costed : { costedUnits: null, cost: null }
    const figure: SupplierCostFigure = { lines: 1, units: line.units, ...money, averageCost: null }
    // The whole line goes along: `keyIn` needs its supplier and day, and `costNote` its units.
    return { ...line, unknown: full && cost === null, figure }
  })
  const money = full ? 0 : null
  const none = { lines: 0, units: 0, costedUnits: money, cost: money, averageCost: null }
  const add = (figures: readonly SupplierCostFigure[]): SupplierCostFigure => {
    const all = addFields<SupplierCostFigure>(none, figures)
    // The average is weighted by units, since it divides the summed cost by the summed units.
    return { ...all, averageCost: averageCostOf(all.cost ?? 0, all.costedUnits ?? 0) }
  }
  return readingOf(read, parts, { add, notes: costNote, keyOf: keyIn(read) })
}

/**
 * Takes the reading first and gives back the function that `readingOf` calls for each part.
 * Without it, rows by supplier or day would be keyed by product.
 */
const keyIn =
  ({ by }: MetricRead) =>
  ({ supplier, day, stockItemId, productId }: DeliveryLine): string => {
    if (by === 'supplier') return supplier
    if (by === 'day') return day
    return by === 'stockItem' ? stockItemId : productId
  }

export const supplierCost: Metric<SupplierCostFigure> = {
  summary: 'What the deliveries of these days cost, and how much came in.',
  definition:
    'Every delivered line counts on the day on which it was recorded, at the cost per pack that was entered with it. The average is of a base unit, over the lines whose cost is on record; the others are told of apart. Deliveries that named no supplier stand in a row of their own. Without the permission to see costs and margins only lines and base units are given. Without names, rows by supplier or product leave out medicine that was ever dispensed; the total keeps it.',
  breakdowns: ['supplier', 'day', 'product', 'stockItem'],
  filters: ['supplier', 'product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'cost',
  read: readSupplierCost,
}

export interface SupplierPriceChangeFigure {
  /** Each stock item counts once for each of its suppliers, here and in the next three fields. */
  compared: number
  /**
   * A pair whose price stayed the same is neither raised nor lowered, so these two can add up to
   * less than `compared`.
   */
  raised: number
  lowered: number
  /** Not delivered by this supplier before, or at no known cost. */
  notCompared: number
  /** What the deliveries cost, and what they would have cost at the price before. */
  cost: number
  /**
   * This and `cost` cover only lines that could be priced both ways. Goods that weren't compared
   * add 0 to both, and so don't distort the change.
   */
  before: number
  change: number
  changeShare: number | null
}

/** Each supplier's last delivery of a stock item before these days, at a known price. */
const earlierPrices = async (read: MetricRead, lines: readonly DeliveryLine[]): Promise<Map<string, DeliveryLine>> => {
  // An item delivered several times is asked for once.
  const items = textsOf(read.db, [...new Set(lines.map(({ stockItemId }) => stockItemId))])
  // The empty text sorts before any day, so the search has no start. It ends the day before the
  // period: for one from 2026-09-12 on, that is 2026-09-11.
  const earlier = deliveredIn(read, { from: '', to: addCalendarDays(read.days.from, -1) })
  // Numbers the deliveries of each pair from the newest back and keeps the first; position and
  // part settle the order within a day. The conditions on cost and pack size apply before the
  // numbering, so a newer delivery without a price doesn't hide an older one that has it.
  // Deliveries without a supplier form one group, as they do in `pairOf`.
  const { rows } = await sql<DeliveryLine>`
    select * from (
      select ${COLUMNS}, row_number() over (
          partition by item.id, supplied.supplier_id order by moved.day desc, moved.position desc, moved.part desc) as place
        ${earlier} and item.id in ${items} and batch.cost_per_pack is not null and batch.base_units_per_pack > 0
    ) as delivered where place = 1`.execute(read.db)
  return new Map(rows.map(line => [pairOf(line), line]))
}

const pairOf = ({ stockItemId, supplier }: DeliveryLine): string => `${stockItemId}|${supplier}`

const readSupplierPriceChange = async (read: MetricRead): Promise<MetricReading<SupplierPriceChangeFigure>> => {
  const lines = await deliveryLines(read)
  const earlier = await earlierPrices(read, lines)
  // One part for each stock item and supplier, however many lines they had in these days.
  const parts = [...Map.groupBy(lines, pairOf)].map(([pair, those]) => {
    const last = earlier.get(pair)
    const known = those.flatMap(({ units, costPerPack, baseUnitsPerPack }) => {
      const cost = receiptCostOf(units, costPerPack, baseUnitsPerPack)
      // Without an earlier price, or a cost of its own, a line is skipped. If that leaves the pair
      // with no lines, it counts as not compared.
      if (!last || cost === null) return []
      // The same units are priced twice, each time with that delivery's own pack size, so a change
      // of pack doesn't look like a change of price: 20 units cost 660 in a pack of 20, against
      // 600 in packs of 10 at 300.
      return [{ cost, before: receiptCostOf(units, last.costPerPack, last.baseUnitsPerPack) ?? 0 }]
    })
    // A group has at least one line, and its lines share stock item, product and supplier, so the
    // first can stand for them. The day is that of the first line only, which is why there is no
    // breakdown by day.
    return { ...those[0]!, figure: figureOfPair(known) }
  })
  const add = (figures: readonly SupplierPriceChangeFigure[]): SupplierPriceChangeFigure => {
    const all = addFields(NOT_DELIVERED, figures)
    // The share is taken of the sums, so a large delivery weighs more than a small one.
    return { ...all, changeShare: shareOf(all.change, all.before) }
  }
  return readingOf(read, parts, { add, keyOf: keyIn(read) })
}

/**
 * The start of the sum, with `notCompared` at 0. A pair without known lines is something else:
 * `figureOfPair` gives it 1 there.
 */
const NOT_DELIVERED: SupplierPriceChangeFigure = {
  compared: 0,
  raised: 0,
  lowered: 0,
  notCompared: 0,
  cost: 0,
  before: 0,
  change: 0,
  changeShare: null,
}

/**
 * The pair is judged by its sums and not line by line: if one line costs 100 more than before and
 * another 100 less, it is neither raised nor lowered.
 */
const figureOfPair = (known: readonly { cost: number; before: number }[]): SupplierPriceChangeFigure => {
  const cost = sum(known.map(line => line.cost))
  const before = sum(known.map(line => line.before))
  const isCompared = known.length > 0
  return {
    compared: isCompared ? 1 : 0,
    raised: cost > before ? 1 : 0,
    lowered: cost < before ? 1 : 0,
    notCompared: isCompared ? 0 : 1,
    cost,
    before,
    change: cost - before,
    changeShare: shareOf(cost - before, before),
  }
}

/**
 * What couldn't be compared is told in the figure itself, as `notCompared`, so `leavesOut` is null
 * and no notes are passed to `readingOf`.
 */
export const supplierPriceChange: Metric<SupplierPriceChangeFigure> = {
  summary: 'Whether suppliers charge more than before.',
  definition:
    "What the deliveries of these days cost, beside what the same goods would have cost at the price of the same supplier's last delivery before them. Goods that a supplier had never delivered before, or at no known cost, are told of apart. It needs the permission to see costs and margins. Without names, rows leave out medicine that was ever dispensed; the total keeps it.",
  breakdowns: ['supplier', 'product', 'stockItem'],
  filters: ['supplier', 'product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readSupplierPriceChange,
}
