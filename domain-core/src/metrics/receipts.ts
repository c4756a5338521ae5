/** How busy the counter is, how big its receipts are and how they are paid. Returns take nothing from any of it. */
import { sql } from 'kysely'
import { PAYMENT_METHODS, type PaymentMethod } from '../selling/payments/payments.ts'
import { QUARTER_HOUR, rowsOf, type Sums, sumLines, timeKeyIn } from './lines.ts'
import { wholeSpan } from './period.ts'
import { isFull, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { averageOf, shareOf } from './share.ts'

export interface BasketFigure {
  receipts: number
  lines: number
  /** Null in the form with quantities only, as is the average. */
  amount: number | null
  average: number | null
  /** In hundredths of a line. */
  averageLines: number | null
}

/** Every sale has one line with the number 0, so counting those counts the sales. */
const BASKET = {
  receipts: sql`sum(case when line.line = 0 then 1 else 0 end)`,
  lines: sql`count(*)`,
  amount: sql`sum(line.line_total)`,
}
const EMPTY: Sums<keyof typeof BASKET> = { receipts: 0, lines: 0, amount: 0 }

const readBaskets = async <Figure>(
  read: MetricRead,
  figureOf: (sums: typeof EMPTY, full: boolean) => Figure,
): Promise<MetricReading<Figure>> => {
  const { total, rows } = await sumLines(read, 'sold', BASKET)
  const full = isFull(read)
  return {
    total: figureOf(total, full),
    rows: rowsOf(read, rows.keys(), key => figureOf(rows.get(key) ?? EMPTY, full)),
    leftOut: [],
  }
}

const basketOf = ({ receipts, lines, amount }: typeof EMPTY, full: boolean): BasketFigure => ({
  receipts,
  lines,
  amount: full ? amount : null,
  average: full ? averageOf(amount, receipts) : null,
  averageLines: averageOf(lines * 100, receipts),
})

export interface ReceiptsFigure {
  receipts: number
  /** Null in the form with quantities only. */
  average: number | null
}

const receiptsOf = ({ receipts, amount }: typeof EMPTY, full: boolean): ReceiptsFigure => ({
  receipts,
  average: full ? averageOf(amount, receipts) : null,
})

export interface PaymentMethodFigure {
  amount: number
  payments: number
  share: number | null
}

/** The payments of the period's sales. Reads the table of the sales, which has a third of the rows that their lines take. */
const paidIn = ({ pharmacyId, days, timeZone }: MetricRead) => {
  const { starts, ends } = wholeSpan(days, timeZone)
  return sql`from sales as sale join sale_payments as payment on payment.sale_id = sale.id
    where sale.pharmacy_id = ${pharmacyId} and sale.completed_at >= ${starts} and sale.completed_at < ${ends}
      and not exists (select 1 from sale_voids where sale_id = sale.id)`
}

const readPaymentMethods = async (read: MetricRead): Promise<MetricReading<PaymentMethodFigure>> => {
  const { rows: paid } = await sql<{ method: PaymentMethod; amount: number; payments: number }>`
    select payment.method, sum(payment.amount) as amount, count(*) as payments
      ${paidIn(read)} group by 1`.execute(read.db)
  const all = sum(paid.map(({ amount }) => amount))
  const figureOf = (those: typeof paid): PaymentMethodFigure => {
    const amount = sum(those.map(one => one.amount))
    return { amount, payments: sum(those.map(({ payments }) => payments)), share: shareOf(amount, all) }
  }
  const rows = PAYMENT_METHODS.map(key => ({ key, figure: figureOf(paid.filter(({ method }) => method === key)) }))
  return { total: figureOf(paid), rows: read.by === null ? null : rows, leftOut: [] }
}

export interface MomoWithoutReferenceFigure {
  payments: number
  amount: number
}

const readMomoWithoutReference = async (read: MetricRead): Promise<MetricReading<MomoWithoutReferenceFigure>> => {
  const { rows: missing } = await sql<{ quarter: number; payments: number; amount: number }>`
    select sale.completed_at / ${sql.lit(QUARTER_HOUR)} as quarter, count(*) as payments, sum(payment.amount) as amount
      ${paidIn(read)} and payment.method = 'momo' and payment.reference is null
        and not exists (select 1 from momo_references where payment_id = payment.id) group by 1`.execute(read.db)
  const dayOf = timeKeyIn('day', read.timeZone)
  const byDay = Map.groupBy(missing, ({ quarter }) => dayOf(quarter * QUARTER_HOUR))
  const figureOf = (those: typeof missing): MomoWithoutReferenceFigure => ({
    payments: sum(those.map(({ payments }) => payments)),
    amount: sum(those.map(({ amount }) => amount)),
  })
  return {
    total: figureOf(missing),
    rows: rowsOf(read, byDay.keys(), day => figureOf(byDay.get(day) ?? [])),
    leftOut: [],
  }
}

export const receipts: Metric<ReceiptsFigure> = {
  summary: 'How many receipts there were, and what they came to on average.',
  definition:
    'Every sale is one receipt, on the day on which it was made, with its tax. Voided sales are none, and returns take none away and lower no average. Without the permission to export data only their number is given.',
  breakdowns: ['day'],
  filters: [],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: read => readBaskets(read, receiptsOf),
}

export const paymentMethods: Metric<PaymentMethodFigure> = {
  summary: 'What was paid in cash, by MoMo and on credit.',
  definition:
    'What each payment put towards its sale, without the change that was given back, for the sales of these days. A sale paid in two ways counts under both. Payments of voided sales are left out, and refunds and repayments take or add nothing. It needs the permission to export data.',
  breakdowns: ['paymentMethod'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readPaymentMethods,
}

export const basket: Metric<BasketFigure> = {
  summary: 'How many receipts there were, how many lines they had, and when the counter is busiest.',
  definition:
    'Counted at the time of the sale, by the clock of the pharmacy, with tax. Every hour and every weekday has its row, quiet ones too. Voided sales are left out, and returns take nothing away. Without the permission to export data only receipts and lines are given.',
  breakdowns: ['day', 'weekday', 'hour'],
  filters: [],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: read => readBaskets(read, basketOf),
}

export const momoWithoutReference: Metric<MomoWithoutReferenceFigure> = {
  summary: 'MoMo payments that still have no reference, and what they came to.',
  definition:
    'Of the sales of these days that were not voided. A payment whose reference was added later is not in it. It needs the permission to export data.',
  breakdowns: ['day'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readMomoWithoutReference,
}
