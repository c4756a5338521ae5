/** The newest sales, voids and returns of a period, and what one staff member did in it. */
import { sql } from 'kysely'
import { joinInOrder, textsOf, unindexed } from '../database/dialect.ts'
import { spanOf } from '../oversight/activity-search.ts'
import { salesNumbered } from '../selling/sales/sale-numbers.ts'
import { LIST_ROWS, listing, mustName, type RecordsFigure, recordRow } from './listing.ts'
import { wholeSpan } from './period.ts'
import type { Metric, MetricDefinition, MetricRead, MetricReading } from './reading.ts'

interface ListedSale {
  id: string
  total: number
  receiptNumber: string
  at: number
  staffMember: string | null
  voided: number
  returned: number
}

/** The sales of these days. With a receipt number, those whose number fits it, on whatever day they were made. */
const salesWhere = ({ pharmacyId, days, timeZone, filters: { receipt } }: MetricRead, onCredit: boolean) => {
  const { starts, ends } = wholeSpan(days, timeZone)
  const made =
    receipt === undefined
      ? sql`sale.completed_at >= ${starts} and sale.completed_at < ${ends}`
      : salesNumbered(pharmacyId, receipt)
  const credit = sql`and exists (select 1 from sale_payments where sale_id = sale.id and method = 'credit')`
  return sql`sale.pharmacy_id = ${pharmacyId} and ${made} ${onCredit ? credit : sql``}`
}

const listSales = async (read: MetricRead, onCredit: boolean): Promise<MetricReading<RecordsFigure>> => {
  const { db } = read
  const selected = salesWhere(read, onCredit)
  const isVoided = sql`exists (select 1 from sale_voids where sale_id = sale.id)`
  const { rows } = await sql<{ records: number; amount: number | null }>`
    select count(*) as records, sum(case when ${isVoided} then 0 else sale.total end) as amount
      from sales as sale where ${selected}`.execute(db)
  return listing(read, [rows[0]?.records ?? 0, rows[0]?.amount ?? 0], async () => {
    const { rows: newest } = await sql<ListedSale>`
      select sale.id, sale.total, sale.receipt_number as "receiptNumber", sale.completed_at as at,
        sale.staff_member_id as "staffMember", case when ${isVoided} then 1 else 0 end as voided,
        case when exists (select 1 from sale_returns where sale_id = sale.id) then 1 else 0 end as returned
        from sales as sale where ${selected}
        order by sale.completed_at desc, sale.id desc limit ${sql.lit(LIST_ROWS)}`.execute(db)
    const payments = await db
      .selectFrom('sale_payments')
      .select(['sale_id', 'method', 'credit_account_id'])
      .where(
        'sale_id',
        'in',
        textsOf(
          db,
          newest.map(({ id }) => id),
        ),
      )
      .orderBy('position')
      .execute()
    const paidFor = Map.groupBy(payments, payment => payment.sale_id)
    return newest.map(({ id, total, receiptNumber, at, staffMember, voided, returned }) => {
      const paid = paidFor.get(id) ?? []
      const methods = new Set(paid.map(({ method }) => method))
      if (!read.mayAskCredit) methods.delete('credit')
      const status = voided === 1 ? 'voided' : returned === 1 ? 'returned' : 'sold'
      const detail = { receiptNumber, at, status, paidBy: [...methods].join(', '), staffMember }
      const creditAccount = paid.find(payment => payment.credit_account_id !== null)?.credit_account_id ?? null
      return recordRow(id, total, read.mayAskCredit ? { ...detail, creditAccount } : detail)
    })
  })
}

const readVoidList = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { db, pharmacyId, days, timeZone } = read
  const { starts, ends } = wholeSpan(days, timeZone)
  const voided = sql`from sale_voids as void ${joinInOrder(db)} sales as sale on sale.id = void.sale_id
    where void.voided_at >= ${starts} and void.voided_at < ${ends} and sale.pharmacy_id = ${pharmacyId}`
  const { rows } = await sql<{ records: number; amount: number | null }>`
    select count(*) as records, sum(sale.total) as amount ${voided}`.execute(db)
  return listing(read, [rows[0]?.records ?? 0, rows[0]?.amount ?? 0], async () => {
    const { rows: newest } = await sql<{
      id: string
      total: number
      receiptNumber: string
      at: number
      soldAt: number
    }>`
      select sale.id, sale.total, sale.receipt_number as "receiptNumber", void.voided_at as at, sale.completed_at as "soldAt"
        ${voided} order by void.voided_at desc, sale.id desc limit ${sql.lit(LIST_ROWS)}`.execute(db)
    return newest.map(({ id, total, ...detail }) => recordRow(id, total, detail))
  })
}

const readReturnList = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { db, pharmacyId, days, timeZone } = read
  const { starts, ends } = wholeSpan(days, timeZone)
  const returned = db
    .selectFrom('sale_returns')
    .where('pharmacy_id', '=', pharmacyId)
    .where('returned_at', '>=', starts)
    .where('returned_at', '<', ends)
  const { records, amount } = await returned
    .select(({ fn }) => [fn.countAll<number>().as('records'), fn.sum<number | null>('total').as('amount')])
    .executeTakeFirstOrThrow()
  return listing(read, [records, amount ?? 0], async () => {
    const newest = await returned
      .select(['id', 'total', 'receipt_number as receiptNumber', 'return_number as returnNumber'])
      .select(['returned_at as at', 'requested_by as staffMember'])
      .orderBy('returned_at', 'desc')
      .orderBy('id', 'desc')
      .limit(LIST_ROWS)
      .execute()
    return newest.map(({ id, total, ...detail }) => recordRow(id, total, detail))
  })
}

/** Dispensing records are counted and never listed. */
const readStaffActivity = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const { db, days, timeZone, filters } = read
  const staffMember = mustName(filters.staffMember, 'the Staff Member')
  const { starts, ends } = wholeSpan(days, timeZone)
  // So that only the lines around these days are read, and not those of years.
  const { first, last } = await spanOf(db, starts, ends)
  const done = db
    .selectFrom('activity')
    .where('position', '>=', first)
    .where('position', '<=', last)
    .where(unindexed(db, sql.ref<number>('at')), '>=', starts)
    .where(unindexed(db, sql.ref<number>('at')), '<', ends)
    .where(unindexed(db, sql.ref<string>('staff_member_id')), '=', staffMember)
  const { records, dispensing } = await done
    .select(({ fn }) => fn.countAll<number>().as('records'))
    .select(sql<number | null>`sum(case when activity_type = 'dispensing' then 1 else 0 end)`.as('dispensing'))
    .executeTakeFirstOrThrow()
  return listing(read, [records, null, { dispensing: dispensing ?? 0 }], async () => {
    const newest = await done
      .where(unindexed(db, sql.ref<string>('activity_type')), '<>', 'dispensing')
      .select(['entry_id', 'amount', 'activity_type as kind', 'at', 'receipt_number as receiptNumber'])
      .select('batch_number as batchNumber')
      .orderBy('position', 'desc')
      .limit(LIST_ROWS)
      .execute()
    return newest.map(({ entry_id: id, amount, ...detail }) => recordRow(id, amount, detail))
  })
}

const LISTED: Omit<MetricDefinition, 'summary' | 'definition'> = {
  breakdowns: ['record'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
}

const TEN = 'The ten newest are listed and all are counted, also without names.'

export const saleList: Metric<RecordsFigure> = {
  ...LISTED,
  summary: 'The newest sales, or the one with a receipt number.',
  definition: `Sales of these days with their receipt number, total, seller and how they were paid. Voided sales are listed and counted, and add nothing to the amount. One receipt is found whatever its day. ${TEN} It needs the permission to export data, and to sell on credit for what was sold on credit to whom.`,
  filters: ['receipt'],
  read: read => listSales(read, false),
}

export const creditSaleList: Metric<RecordsFigure> = {
  ...LISTED,
  summary: 'The newest sales on credit, with who bought.',
  definition: `Sales of these days that were paid on credit, in whole or in part. Voided sales are listed and counted, and add nothing to the amount. ${TEN} It needs the permission to sell on credit.`,
  permission: 'sellOnCredit',
  privacy: { kind: 'nameBearing', names: 'creditAccount' },
  read: read => listSales(read, true),
}

export const voidList: Metric<RecordsFigure> = {
  ...LISTED,
  summary: 'The newest voided sales, and what they had been charged.',
  definition: `Sales that were voided in these days, whenever they were made. ${TEN} It needs the permission to export data.`,
  privacy: { kind: 'totalsOnly' },
  read: readVoidList,
}

export const returnList: Metric<RecordsFigure> = {
  ...LISTED,
  summary: 'The newest returns, and what they gave back.',
  definition: `Returns taken in these days, whenever the sale was made, with who asked for them. ${TEN} It needs the permission to export data.`,
  read: readReturnList,
}

export const staffActivity: Metric<RecordsFigure> = {
  ...LISTED,
  summary: 'What one staff member did, as the activity log has it.',
  definition:
    'Everything on record that the named staff member did in these days; the ten newest are listed and all are counted. Dispensing records are counted and never listed. It needs the permission to export data.',
  filters: ['staffMember'],
  read: readStaffActivity,
}
