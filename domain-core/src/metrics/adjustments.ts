/**
 * How approved counts and write-offs changed the stock on record. Stock that one approval only moved between batches is no
 * change. Neither is what another PC had sold before a count: once this PC hears of such sales, the count is corrected.
 */
import { sql } from 'kysely'
import { sourceEntryId } from '../analytics/movement-order.ts'
import { textsOf } from '../database/dialect.ts'
import { byCodeUnits } from '../log/position.ts'
import { movedFor } from './movements.ts'
import { isFull, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { costNote, readingOf } from './stock-parts.ts'

export interface StockAdjustmentsFigure {
  changes: number
  over: number
  short: number
  unitsOver: number
  unitsShort: number
  /** Null in the form with quantities only, as is all money. */
  valueOver: number | null
  valueShort: number | null
  /** Changes whose cost is not on record. */
  unknownCost: number | null
  approvers: number
}

/** How one approval changed one stock item. */
export interface StockChange {
  stockItemId: string
  productId: string
  day: string
  /** In base units: above zero when stock was found, below zero when it was lost. */
  net: number
  cost: number | null
  /** "countDifference", or why it was written off. */
  reason: string
  approver: string
}

const NO_APPROVER = 'none'

interface Moved {
  entry_id: string
  stockItemId: string
  productId: string
  reason: 'stockCount' | 'lateSync' | 'adjustment'
  day: string
  units: number
  cost: number | null
}

export const readChanges = async (read: MetricRead): Promise<StockChange[]> => {
  const moved: Moved[] = []
  for (const reason of ['stockCount', 'lateSync', 'adjustment'] as const) {
    const { rows } = await sql<Moved>`
      select moved.entry_id, item.id as "stockItemId", item.product_id as "productId", moved.reason, moved.day,
        moved.base_units as units, moved.cost_value as cost ${movedFor(read, reason, read.days)}`.execute(read.db)
    moved.push(...rows)
  }
  const byChange = Map.groupBy(moved, one => `${sourceEntryId(one.entry_id)}:${one.stockItemId}`)
  const netted = [...byChange].flatMap(([id, parts]) => {
    const net = sum(parts.map(({ units }) => units))
    return net === 0 ? [] : [{ id, parts, net }]
  })
  const approvals = await approvalsOf(
    read,
    netted.flatMap(({ id, parts: [first] }) => [sourceEntryId(first!.entry_id), `latesync:${id}`]),
  )
  return netted.map(({ id, parts, net }): StockChange => {
    const [first] = parts as [Moved]
    const approval = approvals.get(sourceEntryId(first.entry_id)) ?? approvals.get(`latesync:${id}`)
    return {
      stockItemId: first.stockItemId,
      productId: first.productId,
      day: parts.map(({ day }) => day).sort(byCodeUnits)[0]!,
      net,
      cost: parts.some(({ cost }) => cost === null) ? null : sum(parts.map(({ cost }) => cost ?? 0)),
      reason: first.reason === 'adjustment' ? (approval?.reason ?? 'other') : 'countDifference',
      approver: approval?.by ?? NO_APPROVER,
    }
  })
}

/**
 * Who approved the changes, and why: from the exceptions that the approvals raised. An approved count that changed nothing
 * itself raised none. Then the exception of its correction tells.
 */
const approvalsOf = async ({ db }: MetricRead, ids: readonly string[]) => {
  const rows = await db
    .selectFrom('exceptions')
    .select(['entry_id', 'by', 'reason'])
    .where('entry_id', 'in', textsOf(db, ids))
    .where('kind', 'in', ['stockAdjustment', 'lateSyncCorrection'])
    .execute()
  return new Map(rows.map(row => [row.entry_id, row]))
}

const readStockAdjustments = async (read: MetricRead): Promise<MetricReading<StockAdjustmentsFigure>> => {
  const full = isFull(read)
  const figureOf = (changes: readonly StockChange[]): StockAdjustmentsFigure => {
    const [over, short] = [changes.filter(({ net }) => net > 0), changes.filter(({ net }) => net < 0)]
    const unitsOf = (those: typeof changes) => sum(those.map(({ net }) => Math.abs(net)))
    const costOf = (those: typeof changes) => sum(those.map(({ cost }) => cost ?? 0))
    return {
      changes: changes.length,
      over: over.length,
      short: short.length,
      unitsOver: unitsOf(over),
      unitsShort: unitsOf(short),
      valueOver: full ? costOf(over) : null,
      valueShort: full ? 0 - costOf(short) : null,
      unknownCost: full ? changes.filter(({ cost }) => cost === null).length : null,
      approvers: new Set(changes.flatMap(({ approver }) => (approver === NO_APPROVER ? [] : approver))).size,
    }
  }
  const parts = (await readChanges(read)).map(change => ({ ...change, figure: [change] }))
  const { total, rows, leftOut } = await readingOf(read, parts, {
    add: (changes: readonly StockChange[][]) => changes.flat(),
    notes: kept => costNote(kept.map(({ net, cost }) => ({ units: Math.abs(net), unknown: full && cost === null }))),
    keyOf: ({ day, reason, approver, stockItemId, productId }) => {
      const keys = { day, reason, staffMember: approver, stockItem: stockItemId, product: productId }
      return keys[read.by as keyof typeof keys]
    },
  })
  return {
    total: figureOf(total),
    rows: rows?.map(({ key, figure }) => ({ key, figure: figureOf(figure) })) ?? null,
    leftOut,
  }
}

export const stockAdjustments: Metric<StockAdjustmentsFigure> = {
  summary: 'What approved stock counts and write-offs changed of the stock on record.',
  definition:
    'For every approval and stock item the difference that it made, on the day of the approval, at average cost. What was only moved between batches is no change, and what another PC had sold before a count is no loss once this is known. What an expiry check found missing is not in it. Changes whose cost is not on record are told of apart. By staff member it counts with whoever approved it. Without the permission to see costs and margins only base units are given. Without names, rows by product leave out medicine that was ever dispensed; the total keeps it.',
  breakdowns: ['day', 'reason', 'staffMember', 'product', 'stockItem'],
  filters: ['product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: 'cost',
  read: readStockAdjustments,
}
