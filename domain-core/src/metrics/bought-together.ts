/**
 * What customers buy together with one product. What they bought with it only once or twice is left out, since such a row could
 * show somebody's basket.
 */
import { sql } from 'kysely'
import { byCodeUnits } from '../log/position.ts'
import { dispensedFlag, linesFrom, sumLines } from './lines.ts'
import { invalidAsk } from './period.ts'
import type { Metric, MetricRead, MetricReading } from './reading.ts'
import { amountOf } from './sales.ts'
import { shareOf } from './share.ts'

export interface BoughtTogetherFigure {
  /** In the total, the sales with the product asked about. In a row, those of them that also had the row's product. */
  receipts: number
  share: number | null
}

const COMPANION_ROWS = 100
const MIN_COMPANION_RECEIPTS = 3

const readBoughtTogether = async (read: MetricRead): Promise<MetricReading<BoughtTogetherFigure>> => {
  const { db, pharmacyId, filters } = read
  if (filters.product === undefined && filters.stockItem === undefined) {
    invalidAsk('Name the product to see what is bought with it.')
  }
  const where = read.noNames ? sql`${dispensedFlag} = 0` : sql`1 = 1`
  const held = sql`select distinct line.sale_id ${await linesFrom(read, 'sold', { where })}`
  const { rows: counted } = await sql<{ receipts: number }>`
    select count(*) as receipts from (${held}) as held`.execute(db)
  const receipts = counted[0]?.receipts ?? 0
  const { leftOut } = await sumLines({ ...read, by: null }, 'sold', amountOf('line_total'))
  if (read.by === null) return { total: { receipts, share: null }, rows: null, leftOut }

  const { rows: companions } = await sql<{ product: string; receipts: number }>`
    select item.product_id as product, count(distinct other.sale_id) as receipts
      from (${held}) as held join fact_sale_lines as other on other.sale_id = held.sale_id
        join stock_items as item on item.id = other.stock_item_id and item.pharmacy_id = ${pharmacyId}
      where item.id <> ${filters.stockItem ?? ''} and item.product_id <> ${filters.product ?? ''} group by 1
      having count(distinct other.sale_id) >= ${sql.lit(MIN_COMPANION_RECEIPTS)}
      order by 2 desc, 1 limit ${sql.lit(COMPANION_ROWS)}`.execute(db)
  const rows = companions
    .sort((a, b) => byCodeUnits(a.product, b.product))
    .map(({ product, receipts: both }) => ({
      key: product,
      figure: { receipts: both, share: shareOf(both, receipts) },
    }))
  return { total: { receipts, share: null }, rows, leftOut }
}

export const boughtTogether: Metric<BoughtTogetherFigure> = {
  summary: 'What customers bought together with one product.',
  definition:
    'Of the sales of these days that held the product asked about and were not voided: how many also held each other product. A product that was bought with it fewer than three times is not shown, and at most the hundred most frequent are. Without names, sales of dispensed medicine are left out. It gives counts only.',
  breakdowns: ['product'],
  filters: ['product', 'stockItem'],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'dispensed',
  read: readBoughtTogether,
}
