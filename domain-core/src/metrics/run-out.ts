/** Stock items that will run out before they are usually delivered again. */

import { sql } from 'kysely'
import { hasHistory } from '../analytics/lists/demand-figures.ts'
import { addCalendarDays, daysBetween } from '../vocabulary/calendar.ts'
import { movedFor } from './movements.ts'
import { addFields, asOfDay, type Metric, type MetricRead, type MetricReading } from './reading.ts'
import { readDemandFigures } from './stock-figures.ts'
import { readingOf } from './stock-parts.ts'

export interface RunOutFigure {
  stockItems: number
  /** In base units. */
  short: number
  /** Stock items that were delivered too seldom to tell when they will come again. */
  noDeliveryPattern: number
}

const YEAR_DAYS = 365
/** How many of the last deliveries tell what is usual. */
const GAPS_OF = 6

const deliveryDays = async (read: MetricRead): Promise<Map<string, string[]>> => {
  const to = asOfDay(read)
  const delivered = movedFor(read, 'delivery', { from: addCalendarDays(to, 1 - YEAR_DAYS), to })
  const { rows } = await sql<{ id: string; day: string }>`
    select distinct item.id, moved.day ${delivered} and moved.base_units > 0 order by 1, 2`.execute(read.db)
  return new Map([...Map.groupBy(rows, ({ id }) => id)].map(([id, those]) => [id, those.map(({ day }) => day)]))
}

/** In how many days the next delivery should come: tomorrow, if it is late. */
const usualWait = (days: readonly string[], today: string): number | null => {
  const last = days.slice(-GAPS_OF)
  if (last.length < 2) return null
  const gap = Math.round(daysBetween(last[0]!, last.at(-1)!) / (last.length - 1))
  return Math.max(1, gap - daysBetween(last.at(-1)!, today))
}

const readRunOutBeforeDelivery = async (read: MetricRead): Promise<MetricReading<RunOutFigure>> => {
  const figures = await readDemandFigures(read)
  const delivered = await deliveryDays(read)
  const none: RunOutFigure = { stockItems: 0, short: 0, noDeliveryPattern: 0 }
  const parts = figures.flatMap(item => {
    const { stockItemId, productId, unexpired, units, inStockDays } = item
    if (!hasHistory(item) || units === 0) return []
    const wait = usualWait(delivered.get(stockItemId) ?? [], asOfDay(read))
    if (wait === null) return [{ stockItemId, productId, figure: { ...none, noDeliveryPattern: 1 } }]
    const short = Math.ceil((units * wait) / inStockDays) - unexpired
    return short > 0 ? [{ stockItemId, productId, figure: { ...none, stockItems: 1, short } }] : []
  })
  return readingOf(read, parts, { add: (figures: readonly RunOutFigure[]) => addFields(none, figures) })
}

export const runOutBeforeDelivery: Metric<RunOutFigure> = {
  summary: 'Stock items that will run out before they are usually delivered again.',
  definition:
    'As of the last day, or of today if that is still to come: stock in date beside what will sell until the next delivery, at the usual rate and after the usual time between the last six deliveries of a year. Those that were delivered fewer than two times are told of apart, and those with fewer than 14 days in stock are left out. It needs the permission to see stock analytics. Without names, rows leave out medicine that was ever dispensed; the total keeps it.',
  breakdowns: ['product', 'stockItem'],
  filters: ['product', 'stockItem'],
  permission: 'viewStockAnalytics',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'dispensed',
  read: readRunOutBeforeDelivery,
}
