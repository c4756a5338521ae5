/** The batches of one product, and those that expire in a period. */
import { sql } from 'kysely'
import { heldBatches } from '../stock/batches/held-batches.ts'
import { LIST_ROWS, listing, type RecordsFigure, recordRow } from './listing.ts'
import { invalidAsk } from './period.ts'
import type { Metric, MetricDefinition, MetricRead, MetricReading } from './reading.ts'

/**
 * The total's quantity comes from the stock item's own record, not from adding up the batches, so
 * the two queries must not be merged into one sum.
 */
const readStockItemBatches = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { db, pharmacyId, filters } = read
  // After this check at least one of the two filters is there. If both are, `stockItem` decides
  // and `product` isn't looked at.
  if (filters.stockItem === undefined && filters.product === undefined) invalidAsk('Name the product.')
  if (read.noNames) invalidAsk("A product's Batches aren't given without names.")
  // Both queries build on this one, so an id that belongs to another pharmacy finds nothing.
  const stocked = db.selectFrom('stock_items as item').where('item.pharmacy_id', '=', pharmacyId)
  const items =
    filters.stockItem === undefined
      ? stocked.where('item.product_id', '=', filters.product ?? '')
      : stocked.where('item.id', '=', filters.stockItem)
  const onHand = await items
    .innerJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
    .select('held.quantity')
    .execute()
  // Batches without an expiry sort last, because `is null` gives 0 for the dated ones. The id
  // settles ties, which keeps the choice of the first rows the same from one reading to the next.
  const batches = await items
    .innerJoin('batch_quantities as held', 'held.stock_item_id', 'item.id')
    .innerJoin('batches as batch', join =>
      join.onRef('batch.id', '=', 'held.batch_id').onRef('batch.stock_item_id', '=', 'held.stock_item_id'),
    )
    // Written as in the index's own condition: it is used only then.
    .where('held.holds', '=', sql.lit(1))
    .where('held.quantity', '>', 0)
    .select(['batch.id', 'held.quantity', 'batch.batch_number as batchNumber', 'batch.expiry'])
    .orderBy(sql`batch.expiry is null`)
    .orderBy('batch.expiry')
    .orderBy('batch.id')
    .execute()
  // A product may have several stock items: 120 and 30 on hand give 150. With none on record the
  // sum is 0.
  const quantity = onHand.reduce((all, held) => all + held.quantity, 0)
  // Count and quantity cover everything found. Only the rows are cut to `LIST_ROWS`, so they need
  // not add up to the total.
  return listing(read, [batches.length, quantity], async () =>
    batches.slice(0, LIST_ROWS).map(({ id, quantity, ...detail }) => recordRow(id, quantity, detail)),
  )
}

/**
 * Both ends of the period count. A batch without an expiry fails either comparison and so drops
 * out by itself.
 */
const readExpiringBatches = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { from, to } = read.days
  const expiring = await heldBatches(read.db, read, null)
    .where('batch.expiry', '>=', from)
    .where('batch.expiry', '<=', to)
    .orderBy('batch.expiry')
    .orderBy('batch.id')
    .execute()
  // Added up before the list is cut, over the expiring batches alone.
  const quantity = expiring.reduce((all, batch) => all + batch.quantity, 0)
  return listing(read, [expiring.length, quantity], async () =>
    expiring.slice(0, LIST_ROWS).map(({ id, quantity, name, strength, batch_number: batchNumber, expiry }) => {
      // Leaves out whichever part is missing, without a stray space. With neither there the
      // product is null, not an empty text.
      const product = [name, strength].filter(Boolean).join(' ') || null
      return recordRow(id, quantity, { product, batchNumber, expiry })
    }),
  )
}

/**
 * Shared by both metrics, which spread it first so that their own fields win. With no quantity
 * form, an asker who lacks the permission is refused outright.
 */
const BATCHES: Omit<MetricDefinition, 'summary' | 'definition'> = {
  breakdowns: ['record'],
  filters: [],
  permission: 'viewStockAnalytics',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
}

/**
 * Its `filters` must stay below the spread, or the empty list would replace them and no product
 * could be named.
 */
export const stockItemBatches: Metric<RecordsFigure> = {
  ...BATCHES,
  summary: 'What is in stock of one product, and in which batches.',
  definition:
    'The stock on record of the named product now, in base units, and its batches that still hold some, those that expire first at the top. The first ten are listed and all are counted. It is not given without names. It needs the permission to see stock analytics.',
  filters: ['product', 'stockItem'],
  read: readStockItemBatches,
}

export const expiringBatches: Metric<RecordsFigure> = {
  ...BATCHES,
  summary: 'Batches in stock that expire in these days.',
  definition:
    'Batches that hold stock now and whose expiry lies in these days, also in days to come, the first to expire at the top. The first ten are listed and all are counted. Batches without an expiry are never listed. It needs the permission to see stock analytics.',
  read: readExpiringBatches,
}
