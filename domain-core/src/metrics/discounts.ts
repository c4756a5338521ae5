/** What was given away by charging less than the list price. */
import { sql } from 'kysely'
import { linesFrom, QUARTER_HOUR, rowsOf, timeKeyIn } from './lines.ts'
import { distinct, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { soldIn } from './sales.ts'
import { shareOf } from './share.ts'

export interface DiscountsFigure {
  amount: number
  /** Sales with a line below its list price. */
  count: number
  share: number | null
  staffMembers: number
  /** The amount that all sales of the row were charged. */
  sold: number
  shareOfDiscounts: number | null
  shareOfSales: number | null
}

const readDiscounts = async (read: MetricRead): Promise<MetricReading<DiscountsFigure>> => {
  // A line sold above its list price takes nothing off the discounts.
  const from = await linesFrom(read, 'sold', { where: sql`line.discount > 0` })
  // A sale has one time and one seller, so it is counted in one group only.
  const { rows: given } = await sql<{ quarter: number; seller: string | null; amount: number; sales: number }>`
    select completed_at / ${sql.lit(QUARTER_HOUR)} as quarter, staff_member_id as seller,
      sum(discount) as amount, count(distinct sale_id) as sales ${from} group by 1, 2`.execute(read.db)
  const sold = await soldIn(read)
  const allGiven = sum(given.map(({ amount }) => amount))

  const figureOf = (those: typeof given, sold: number, allSold: number): DiscountsFigure => {
    const amount = sum(those.map(one => one.amount))
    return {
      amount,
      count: sum(those.map(({ sales }) => sales)),
      share: shareOf(amount, sold),
      staffMembers: distinct(those.map(({ seller }) => seller)),
      sold,
      shareOfDiscounts: shareOf(amount, allGiven),
      shareOfSales: shareOf(sold, allSold),
    }
  }
  const timeKey = timeKeyIn(read.by, read.timeZone)
  const byKey = Map.groupBy(given, ({ quarter, seller }) =>
    read.by === 'staffMember' ? seller : timeKey(quarter * QUARTER_HOUR),
  )
  byKey.delete(null)
  const all = sold.total.amount
  return {
    total: figureOf(given, all, all),
    rows: rowsOf(read, byKey.keys() as Iterable<string>, key =>
      figureOf(byKey.get(key) ?? [], sold.rows.get(key)?.amount ?? 0, all),
    ),
    leftOut: [],
  }
}

export const discounts: Metric<DiscountsFigure> = {
  summary: 'What was given away by charging less than the list price.',
  definition:
    'For every line sold below its list price after somebody approved it: the list price less what was charged, tax included, on the day of the sale. Voided sales count nothing, and a raised price takes nothing off. Each row is also shown as its part of all discounts and of all sales of these days. It needs the permission to export data.',
  breakdowns: ['day', 'staffMember'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
  read: readDiscounts,
}
