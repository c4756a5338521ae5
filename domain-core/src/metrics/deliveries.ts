/** The newest deliveries of a period, with their suppliers. */
import { LIST_ROWS, listing, type RecordsFigure, recordRow } from './listing.ts'
import { wholeSpan } from './period.ts'
import type { Metric, MetricRead, MetricReading } from './reading.ts'

/**
 * One narrowed query serves both the totals and the list, so the two can't differ in which
 * deliveries they cover. Kysely's builders are immutable: adding columns for the totals leaves
 * `deliveries` as it was for the list.
 */
const readDeliveryList = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { db, pharmacyId, days, timeZone, filters } = read
  const { starts, ends } = wholeSpan(days, timeZone)
  let deliveries = db
    .selectFrom('supplier_movements as delivery')
    .where('delivery.pharmacy_id', '=', pharmacyId)
    .where('delivery.kind', 'in', ['creditDelivery', 'paidDelivery'])
    .where('delivery.at', '>=', starts)
    .where('delivery.at', '<', ends)
  if (filters.supplier !== undefined) deliveries = deliveries.where('delivery.supplier_id', '=', filters.supplier)
  // An aggregate without grouping gives one row even when nothing matches, with a count of 0 and a
  // sum of null, hence the `?? 0` below.
  const { records, amount } = await deliveries
    .select(({ fn }) => [fn.countAll<number>().as('records'), fn.sum<number>('delivery.total').as('amount')])
    .executeTakeFirstOrThrow()
  return listing(read, [records, amount ?? 0], async () => {
    // The left join keeps a delivery whose supplier isn't found, with a null name. The id settles
    // the order of deliveries at the same time, so the limit cuts at a fixed place.
    const newest = await deliveries
      .leftJoin('suppliers as supplier', 'supplier.id', 'delivery.supplier_id')
      .select(['delivery.id', 'delivery.total', 'delivery.at', 'delivery.invoice_number as invoiceNumber'])
      .select('supplier.name as supplier')
      .orderBy('delivery.at', 'desc')
      .orderBy('delivery.id', 'desc')
      .limit(LIST_ROWS)
      .execute()
    return newest.map(({ id, total, ...detail }) => recordRow(id, total, detail))
  })
}

export const deliveryList: Metric<RecordsFigure> = {
  summary: 'The newest deliveries, and what all of them came to.',
  definition:
    'Deliveries recorded in these days from a named supplier, newest first, with their invoice number and total; the ten newest are listed and all are counted. Deliveries that named no supplier are not in it. It needs the permission to see costs and margins.',
  breakdowns: ['record'],
  filters: ['supplier'],
  permission: 'viewCostsAndMargins',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readDeliveryList,
}
