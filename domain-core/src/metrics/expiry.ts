/** Stock that will expire before it sells or has expired already, and batches without an expiry on record. */
import { readExpiryRisk } from '../analytics/lists/expiry-risk.ts'
import { type HeldStock, readHeldStock } from '../analytics/lists/held-stock.ts'
import type { Item } from '../analytics/lists/stock-lists.ts'
import { heldAtClose } from '../analytics/stock-facts.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import { inTurns } from '../database/turns.ts'
import { addFields, isFull, leftOutNote, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { listsFor } from './stock-figures.ts'
import { itemsAsked, readingOf } from './stock-parts.ts'
import { NO_SUPPLIER } from './supplier-cost.ts'

export interface ExpiryRiskFigure {
  atRiskBatches: number
  /** In base units, as is `expired`. */
  atRisk: number
  expiredBatches: number
  expired: number
  /** The cost of both; null in the form with quantities only. */
  value: number | null
  /**
   * Batches that add 0 to `value` because their cost isn't known; null in the form with quantities
   * only.
   */
  unknownCostBatches: number | null
  unknownExpiryBatches: number
}

/**
 * What a single batch adds to the metric, with the ids it can be grouped by. `unknownUnits` stays
 * outside the figure because only the note on what was left out uses it.
 */
interface BatchPart {
  stockItemId: string
  productId: string
  batchId: string
  /** The quantity of a batch without an expiry; 0 for others. */
  unknownUnits: number
  figure: ExpiryRiskFigure
}

/** How many batches are read in one question. */
const BATCHES = 1000

/**
 * Collects one part for each expiring or expired batch the risk lists return and one for each held
 * batch without an expiry, then leaves adding up and grouping to `readingOf`.
 */
const readExpiryRiskMetric = async (read: MetricRead): Promise<MetricReading<ExpiryRiskFigure>> => {
  const { reading, asked, options } = listsFor(read)
  const full = isFull(read)
  // The base that each part is spread over. In the form with quantities only its money fields are
  // null, not 0, so that an unseen cost doesn't look like a cost of nothing.
  const none: ExpiryRiskFigure = {
    atRiskBatches: 0,
    atRisk: 0,
    expiredBatches: 0,
    expired: 0,
    value: full ? 0 : null,
    unknownCostBatches: full ? 0 : null,
    unknownExpiryBatches: 0,
  }
  const items = await itemsAsked(read)
  const ids = items.map(({ stockItemId }) => stockItemId)
  // Read once and used three times: by both passes over the risk lists and by `batchesOf`, so they
  // all start from the same stock.
  const held = await readHeldStock(read.db, asked.day, ids)
  const parts: BatchPart[] = []
  for (const stock of ['expiring', 'expired'] as const) {
    const { rows } = await readExpiryRisk(reading, { ...asked, stock }, { ...options, costs: full, held })
    for (const { stockItemId, productId, batchId, atRisk: units, value = null } of rows) {
      const counted = stock === 'expiring' ? { atRiskBatches: 1, atRisk: units } : { expiredBatches: 1, expired: units }
      // Two batches worth 500 and null give a `value` of 500 and an `unknownCostBatches` of 1.
      // Without costs nothing is spread, and the nulls of `none` stay.
      const money = full ? { value: value ?? 0, unknownCostBatches: value === null ? 1 : 0 } : {}
      parts.push({ stockItemId, productId, batchId, unknownUnits: 0, figure: { ...none, ...counted, ...money } })
    }
  }

  // Holds only batches with an id and more than 0 units, so an emptied batch isn't reported for
  // its missing expiry.
  const holding = new Map(batchesOf(items, held))
  const sources = await inTurns([...holding.keys()], BATCHES, ids => sourcesOf(read.db, {}, ids))
  for (const { id, expiry } of sources) {
    // Batches with an expiry are left to the two passes above; counting them here would add them
    // again.
    if (expiry !== null) continue
    // The lookup can't miss, since the ids asked for were the keys of `holding`.
    const { units: unknownUnits, ...batch } = holding.get(id)!
    parts.push({ ...batch, batchId: id, unknownUnits, figure: { ...none, unknownExpiryBatches: 1 } })
  }

  const suppliers = new Map(sources.map(({ id, supplier_id: supplier }) => [id, supplier]))
  // Covers both a batch with no supplier on its source and one that isn't in the map.
  const keyOf = ({ batchId }: BatchPart) => suppliers.get(batchId) ?? NO_SUPPLIER
  // All units held in known batches, with or without an expiry, as the whole for the note: 20
  // undated units among 500 give an amount of 20 and a whole of 500.
  const whole = sum([...holding.values()].map(({ units }) => units))
  return readingOf(read, parts, {
    add: figures => addFields(none, figures),
    notes: kept => {
      const unknown = kept.filter(({ unknownUnits }) => unknownUnits > 0)
      const amount = sum(unknown.map(({ unknownUnits }) => unknownUnits))
      return leftOutNote('expiry', { count: unknown.length, amount, whole })
    },
    ...(read.by === 'supplier' && { keyOf }),
  })
}

/** What each batch held, by its id. */
const batchesOf = (items: readonly Item[], stock: ReadonlyMap<string, HeldStock>) =>
  items.flatMap(item =>
    heldAtClose(stock.get(item.stockItemId)?.batches ?? '[]').flatMap(([batchId, units]) =>
      batchId !== null && units > 0 ? [[batchId, { ...item, units }] as const] : [],
    ),
  )

/**
 * The left join keeps batches without a source movement; an inner join would drop them, and a
 * missing expiry among them would go uncounted.
 */
const sourcesOf = preparedForTexts((db, _: object, batchIds) =>
  db
    .selectFrom('batches as batch')
    .leftJoin('supplier_movements as source', 'source.id', 'batch.source_id')
    .select(['batch.id', 'batch.expiry', 'source.supplier_id'])
    .where('batch.id', 'in', batchIds),
)

export const expiryRisk: Metric<ExpiryRiskFigure> = {
  summary: 'Stock that will expire before it sells, and stock that has expired.',
  definition:
    'Of the batches that expire soon, as far ahead as the pharmacy looks, what will be left at the usual rate of sale; and all that lies in expired batches. As of the last day, or of today if that is still to come, at average cost. Batches whose cost or expiry is not on record are told of apart. By supplier it counts with whoever delivered the batch. Without the permission to see costs and margins only batches and base units are given. Without names, rows leave out medicine that was ever dispensed; the total keeps it.',
  breakdowns: ['product', 'stockItem', 'supplier'],
  filters: ['product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'expiry',
  read: readExpiryRiskMetric,
}
