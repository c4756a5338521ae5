/** What sales earned over what they had cost, without tax. */
import { type RawBuilder, sql } from 'kysely'
import { chargedWhere, readRegistrations } from '../selling/tax/tax-registrations.ts'
import { rowsOf, type Sums, sumLines } from './lines.ts'
import { isFull, leftOutNote, type Metric, type MetricRead, type MetricReading } from './reading.ts'
import { amountOf, salesUnit } from './sales.ts'
import { shareOf } from './share.ts'

export interface MarginFigure {
  /** Null in the form with quantities only, as are cost and margin. */
  revenue: number | null
  cost: number | null
  margin: number | null
  marginShare: number | null
  /** Base units, also of lines without a cost on record. */
  units: number
}

type Column = 'revenue' | 'cost' | 'units' | 'unknownLines' | 'unknownRevenue' | 'unknownUnits'
type MarginSums = Sums<Column>

const NOTHING: MarginSums = { revenue: 0, cost: 0, units: 0, unknownLines: 0, unknownRevenue: 0, unknownUnits: 0 }

const columnsOf = (cost: RawBuilder<unknown>, tax: RawBuilder<unknown>): Record<Column, RawBuilder<unknown>> => {
  const where = (condition: RawBuilder<unknown>, value: RawBuilder<unknown>) =>
    sql`sum(case when ${cost} is ${condition} then ${value} else 0 end)`
  const [known, unknown] = [sql`not null`, sql`null`]
  const revenue = sql`line.line_total - ${tax}`
  return {
    revenue: where(known, revenue),
    cost: sql`coalesce(sum(${cost}), 0)`,
    units: where(known, sql`line.base_units`),
    unknownLines: where(unknown, sql`1`),
    unknownRevenue: where(unknown, revenue),
    unknownUnits: where(unknown, sql`line.base_units`),
  }
}

/** Revenue is without tax, where tax was charged. For a return its sale decides that. */
const readSums = async (read: MetricRead) => {
  const { db, pharmacyId, timeZone } = read
  const registrations = await readRegistrations(db, pharmacyId)
  const taxOf = (sale: string, tax: RawBuilder<unknown>) => {
    const charged = chargedWhere(
      db,
      registrations,
      { position: `${sale}.position`, time: `${sale}.completed_at` },
      timeZone,
    )
    return sql`(case when tax.taxed = 1 and ${charged} then ${tax} else 0 end)`
  }
  const amount = amountOf(salesUnit(read).column)
  const sold = await sumLines(
    read,
    'sold',
    { ...amount, ...columnsOf(sql`line.cost_total`, taxOf('line', sql`tax.tax`)) },
    {
      joined: sql`left join sale_taxes as tax on tax.pharmacy_id = line.pharmacy_id
      and tax.completed_at = line.completed_at and tax.sale_id = line.sale_id and tax.line = line.line`,
    },
  )
  const returned = await sumLines(
    read,
    'returned',
    { ...amount, ...columnsOf(sql`line.cost_back`, taxOf('sale', sql`tax.counted_tax`)) },
    {
      joined: sql`left join return_taxes as tax on tax.return_id = line.return_id and tax.line = line.sale_line
      left join fact_sale_lines as sale on sale.sale_id = line.sale_id and sale.line = line.sale_line`,
      // A voided sale wasn't counted, so its returns take nothing off.
      where: sql`sale.voided_at is null`,
    },
  )
  const net = (a: MarginSums = NOTHING, b: MarginSums = NOTHING): MarginSums => ({
    revenue: a.revenue - b.revenue,
    cost: a.cost - b.cost,
    units: a.units - b.units,
    unknownLines: a.unknownLines + b.unknownLines,
    unknownRevenue: a.unknownRevenue - b.unknownRevenue,
    unknownUnits: a.unknownUnits - b.unknownUnits,
  })
  return {
    total: net(sold.total, returned.total),
    keys: [...sold.rows.keys(), ...returned.rows.keys()],
    of: (key: string) => net(sold.rows.get(key), returned.rows.get(key)),
    dispensed: sold.leftOut,
  }
}

const readMarginMetric = async (read: MetricRead): Promise<MetricReading<MarginFigure>> => {
  const full = isFull(read)
  const { total, keys, of, dispensed } = await readSums(read)
  const figureOf = ({ revenue, cost, units, unknownUnits }: MarginSums): MarginFigure => ({
    revenue: full ? revenue : null,
    cost: full ? cost : null,
    margin: full ? revenue - cost : null,
    marginShare: full ? shareOf(revenue - cost, revenue) : null,
    units: units + unknownUnits,
  })
  const { unknownLines: count, unknownRevenue: amount } = total
  const unknownCost = leftOutNote('cost', { count, amount, whole: total.revenue + amount })
  return {
    total: figureOf(total),
    rows: rowsOf(read, keys, key => figureOf(of(key))),
    leftOut: [...dispensed, ...(full ? unknownCost : [])],
  }
}

export const margin: Metric<MarginFigure> = {
  summary: 'What the sales of these days earned over what they had cost, without tax.',
  definition:
    'Revenue is what was charged less the tax in it, where tax was charged. Cost is what the goods had cost on average when they were sold. Returns are taken off on their own day, but those of voided sales are not, since such a sale was never counted. Lines whose cost is not on record are in neither, and are told of apart; the base units hold them. A product in two product groups counts in both of their rows. Without the permission to see costs and margins only base units are given. Without names, rows by product leave out the sales of dispensed medicine; the total keeps them unless one product, group or stock item is asked for.',
  breakdowns: ['day', 'productGroup', 'product', 'stockItem'],
  filters: ['productGroup', 'product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'cost',
  read: readMarginMetric,
}
