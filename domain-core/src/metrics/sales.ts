/** What customers were charged, less what returns gave back. A return counts on its own day, in full. */
import { sql } from 'kysely'
import { addCalendarDays, daysBetween, isCalendarDate, lastOfMonth } from '../vocabulary/calendar.ts'
import { rowsOf, type Summed, sumLines } from './lines.ts'
import { type Days, invalidAsk } from './period.ts'
import { isFull, type Metric, type MetricRead, type MetricReading } from './reading.ts'
import { shareOf } from './share.ts'

/**
 * Both amounts and the net are in the one unit that `in` names, so figures with different units
 * must not be added.
 */
export interface SalesFigure {
  in: 'pesewas' | 'baseUnits'
  sold: number
  returned: number
  /** Below zero where more came back. */
  net: number
}

/**
 * The change is the current net less the previous one, so it is below zero when sales fell. Its
 * share is in parts per ten thousand of the previous net, and null where that net is zero or
 * below.
 */
export interface SalesComparisonFigure {
  in: SalesFigure['in']
  current: SalesFigure
  previousFrom: string
  previousTo: string
  previous: SalesFigure
  change: number
  changeShare: number | null
}

/** What sales are counted in, money or base units, and the column of their lines that holds it. */
export const salesUnit = (read: MetricRead) =>
  isFull(read)
    ? ({ in: 'pesewas', column: 'line_total' } as const)
    : ({ in: 'baseUnits', column: 'base_units' } as const)

/**
 * The column is looked up on the alias `line`, so the query that takes this in must use that
 * alias. The name `amount` is the key under which soldIn and its callers read the sum.
 */
export const amountOf = (column: string) => ({ amount: sql`sum(${sql.ref(`line.${column}`)})` })

/** What was sold, in money or base units, in total and for each row. Other figures are shown as shares of it. */
export const soldIn = (read: MetricRead): Promise<Summed<'amount'>> =>
  sumLines(read, 'sold', amountOf(salesUnit(read).column))

/**
 * Sales and returns are summed apart and joined by key here. The keys of both are handed on, so a
 * day or product with returns but no sales still gets its row.
 */
const readSales = async (read: MetricRead): Promise<MetricReading<SalesFigure>> => {
  const unit = salesUnit(read)
  const sold = await soldIn(read)
  const returned = await sumLines(read, 'returned', amountOf(unit.column))
  // The defaults stand in for a key that one of the two maps lacks. A day with nothing sold and
  // 400 given back has sold 0, returned 400 and net -400.
  const figureOf = (sold = 0, returned = 0): SalesFigure => ({ in: unit.in, sold, returned, net: sold - returned })
  return {
    total: figureOf(sold.total.amount, returned.total.amount),
    rows: rowsOf(read, [...sold.rows.keys(), ...returned.rows.keys()], key =>
      figureOf(sold.rows.get(key)?.amount, returned.rows.get(key)?.amount),
    ),
    leftOut: sold.leftOut,
  }
}

/** The days to compare with: for a whole month the month before, else as many days straight before. */
const previousDays = ({ from, to }: Days): Days => {
  // The compared days end on the day before the current ones begin, so the two periods neither
  // overlap nor leave a gap.
  const last = addCalendarDays(from, -1)
  const isWholeMonth = from.endsWith('-01') && to === lastOfMonth(from)
  // 1 to 31 March is a whole month and gives all of February, though that is shorter. 10 to 16
  // March lies 6 days apart, so the start goes back 7 days and gives 3 to 9 March. Without the
  // extra day the period before would be one day too short.
  const first = isWholeMonth ? `${last.slice(0, 7)}-01` : addCalendarDays(from, -daysBetween(from, to) - 1)
  // Going back from the earliest days can leave the calendar, so the start is checked before it is
  // used in a query.
  if (!isCalendarDate(first)) invalidAsk('There is no period before that one to compare with.')
  return { from: first, to: last }
}

const readSalesComparison = async (read: MetricRead): Promise<MetricReading<SalesComparisonFigure>> => {
  // Worked out before anything is read, so a period with nothing before it is turned down without
  // a query.
  const days = previousDays(read.days)
  const { total: current } = await readSales(read)
  // Only the days are replaced. Both readings keep the same form and so the same unit, without
  // which the subtraction below would mean nothing.
  const { total: previous } = await readSales({ ...read, days })
  // With a net of 12,000 now and 10,000 before, the change is 2,000 and its share 2,000 parts per
  // ten thousand, or 20 %.
  const change = current.net - previous.net
  const compared = { previousFrom: days.from, previousTo: days.to, previous }
  return {
    total: { in: current.in, current, ...compared, change, changeShare: shareOf(change, previous.net) },
    rows: null,
    leftOut: [],
  }
}

/**
 * Shared by the sales figure and the units sold, which are both read by readSales and so can be
 * split in the same ways.
 */
const BY_TIME_GOODS_OR_SELLER = [
  'day',
  'weekday',
  'hour',
  'productGroup',
  'product',
  'stockItem',
  'staffMember',
] as const
/**
 * Narrower than the breakdowns: a reading can be split by time or seller, but it can be narrowed
 * to goods only.
 */
const GOODS = ['productGroup', 'product', 'stockItem'] as const

export const sales: Metric<SalesFigure> = {
  summary: 'What customers were charged for the sales of these days, less what was given back for returns.',
  definition:
    'Tax is included. A sale that was voided, whenever that was, counts nothing. A return counts on the day on which it was taken, in full, also when the sale was on another day or was voided. A product in two product groups counts in both of their rows, and once in the total. Without the permission to export data it is counted in base units. Without names, rows by product leave out the sales of dispensed medicine; the total keeps them unless one product, group or stock item is asked for.',
  breakdowns: BY_TIME_GOODS_OR_SELLER,
  filters: GOODS,
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: 'dispensed',
  read: readSales,
}

export const salesComparison: Metric<SalesComparisonFigure> = {
  summary: 'The sales of these days beside those of the days before, and the change.',
  definition:
    'Sales are counted as in the sales figure. A whole calendar month is compared with the whole month before, and any other days with as many days straight before them. A month that is still running is compared with all of the month before, and so looks low until it ends. Without the permission to export data it is counted in base units.',
  breakdowns: [],
  filters: [],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readSalesComparison,
}

export const unitsSold: Metric<SalesFigure> = {
  summary: 'How many base units were sold in these days, less those that came back.',
  definition:
    'Counted line by line as the sales figure is, in base units such as tablets, for everyone who may see stock analytics. Without names, rows by product leave out the sales of dispensed medicine; the total keeps them unless one product, group or stock item is asked for.',
  breakdowns: BY_TIME_GOODS_OR_SELLER,
  filters: GOODS,
  permission: 'viewStockAnalytics',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: 'dispensed',
  // Overrides the form that was asked for, so that salesUnit picks base units. This matters
  // because the metric is open to those who may see stock analytics, and they need not have the
  // permission for money. Days, filters and breakdown stay as asked.
  read: read => readSales({ ...read, form: { ...read.form, values: 'quantities' } }),
}
