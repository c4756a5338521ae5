/** What deliveries cost, each line at its own cost per pack. */
import { sql } from 'kysely'
import { receiptCostOf } from '../analytics/cost-rate.ts'
import { movedFor } from './movements.ts'
import type { Days } from './period.ts'
import { isFull, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { averageCostOf } from './share.ts'
import { costNote, readingOf } from './stock-parts.ts'

export interface SupplierCostFigure {
  lines: number
  units: number
  /** Of those lines whose cost is on record; null in the quantities, as is all that follows. */
  costedUnits: number | null
  cost: number | null
  /** Of a base unit, in millionths. */
  averageCost: number | null
}

/** The key of a delivery that named nobody. */
const NO_SUPPLIER = 'none'

interface DeliveryLine {
  stockItemId: string
  productId: string
  day: string
  position: string
  supplier: string
  units: number
  costPerPack: number | null
  baseUnitsPerPack: number
}

const deliveryLines = async (read: MetricRead, days: Days): Promise<DeliveryLine[]> => {
  const delivered = movedFor(
    read,
    'delivery',
    days,
    sql`join batches as batch on batch.id = moved.batch_id
      left join supplier_movements as supplied on supplied.id = batch.source_id`,
  )
  const { supplier } = read.filters
  const { rows } = await sql<DeliveryLine>`
    select item.id as "stockItemId", item.product_id as "productId", moved.day, moved.position,
      coalesce(supplied.supplier_id, ${sql.lit(NO_SUPPLIER)}) as supplier, moved.base_units as units,
      batch.cost_per_pack as "costPerPack", batch.base_units_per_pack as "baseUnitsPerPack"
      ${delivered} and moved.base_units > 0
      ${supplier === undefined ? sql`` : sql`and supplied.supplier_id = ${supplier}`}`.execute(read.db)
  return rows
}

const readSupplierCost = async (read: MetricRead): Promise<MetricReading<SupplierCostFigure>> => {
  const full = isFull(read)
  const parts = (await deliveryLines(read, read.days)).map(line => {
    const cost = receiptCostOf(line.units, line.costPerPack, line.baseUnitsPerPack)
    const costed = { costedUnits: cost === null ? 0 : line.units, cost: cost ?? 0 }
    const money = full ? costed : { costedUnits: null, cost: null }
    const figure: SupplierCostFigure = { lines: 1, units: line.units, ...money, averageCost: null }
    return { ...line, unknown: full && cost === null, figure }
  })
  const add = (figures: readonly SupplierCostFigure[]): SupplierCostFigure => {
    const all = { lines: sum(figures.map(({ lines }) => lines)), units: sum(figures.map(({ units }) => units)) }
    if (!full) return { ...all, costedUnits: null, cost: null, averageCost: null }
    const costedUnits = sum(figures.map(figure => figure.costedUnits ?? 0))
    const cost = sum(figures.map(figure => figure.cost ?? 0))
    return { ...all, costedUnits, cost, averageCost: averageCostOf(cost, costedUnits) }
  }
  return readingOf(read, parts, { add, notes: costNote, keyOf: keyIn(read) })
}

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
