/** What the stock held is worth, and what it sells for beside what it cost. */
import { costOf } from '../analytics/cost-rate.ts'
import { readHeldStock } from '../analytics/lists/held-stock.ts'
import { lastDelivered, readPrices } from '../analytics/lists/packs.ts'
import { samePackLevel } from '../catalogue/pack-levels/pack-levels.ts'
import { inTurns } from '../database/turns.ts'
import {
  addFields,
  asOfDay,
  isFull,
  leftOutNote,
  type Metric,
  type MetricDefinition,
  type MetricRead,
  type MetricReading,
} from './reading.ts'
import { shareOf } from './share.ts'
import { costNote, itemsAsked, readingOf } from './stock-parts.ts'

/** What the stock items asked for held on the day, without those that had never moved by then. */
const readHeld = async (read: MetricRead) => {
  // The filters for stock item and product are applied here, before any stock is read.
  const items = await itemsAsked(read)
  const ids = items.map(({ stockItemId }) => stockItemId)
  const held = await readHeldStock(read.db, asOfDay(read), ids)
  // An item missing from `held` is dropped. One that moved but is now at zero stays in, and the
  // two readers treat it differently: the stock value skips it, the price comparison keeps it.
  return items.flatMap(item => {
    const stock = held.get(item.stockItemId)
    return stock ? [{ ...item, ...stock }] : []
  })
}

/**
 * Each pair of parts adds up to its whole: unexpired and expired to `onHand`, and their two values
 * to `value`.
 */
export interface StockValueFigure {
  stockItems: number
  /** In base units, as are the two parts of it. */
  onHand: number
  unexpired: number
  expired: number
  /** Null in the form with quantities only, as is all that follows. */
  value: number | null
  unexpiredValue: number | null
  expiredValue: number | null
  /**
   * How many stock items have no cost on record. They add 0 to the values, but their units are
   * still in the quantities.
   */
  unknownCost: number | null
}

const readStockValueMetric = async (read: MetricRead): Promise<MetricReading<StockValueFigure>> => {
  const full = isFull(read)
  // Stock at or below zero is left out, so that a negative count can't lower the total of the
  // others.
  const held = (await readHeld(read)).filter(({ onHand }) => onHand > 0)
  const parts = held.map(({ stockItemId, productId, onHand, unexpired, rate }) => {
    // Null here means that no cost is known. It becomes 0 in the figure, and `unknown` keeps it
    // apart from stock that is worth nothing.
    const value = costOf(onHand, rate)
    const unexpiredValue = costOf(unexpired, rate) ?? 0
    // Without the full form this stays false, so `costNote` finds nothing to report and the answer
    // doesn't hint at costs.
    const unknown = full && value === null
    // The expired part is the whole less the unexpired part and not costed by itself, so the two
    // can't drift from the whole. Of 50 units worth 1000 with 20 in date at 400, the expired 30
    // come to 600.
    const figure: StockValueFigure = {
      stockItems: 1,
      onHand,
      unexpired,
      expired: onHand - unexpired,
      value: full ? (value ?? 0) : null,
      unexpiredValue: full ? unexpiredValue : null,
      expiredValue: full ? (value ?? 0) - unexpiredValue : null,
      unknownCost: full ? Number(unknown) : null,
    }
    // `units` and `unknown` are there for `costNote`; `readingOf` needs the ids and the figure.
    return { stockItemId, productId, units: onHand, unknown, figure }
  })
  // The sum starts from null where the figures hold null, so that hidden money doesn't turn into a
  // 0.
  const money = full ? 0 : null
  const values = { value: money, unexpiredValue: money, expiredValue: money, unknownCost: money }
  const none = { stockItems: 0, onHand: 0, unexpired: 0, expired: 0, ...values }
  return readingOf(read, parts, {
    add: (figures: readonly StockValueFigure[]) => addFields(none, figures),
    notes: costNote,
  })
}

export interface PriceAgainstCostFigure {
  stockItems: number
  /**
   * A price equal to the cost counts too.
   */
  atOrBelowCost: number
  /** The price of one pack of each stock item, in the size that was delivered last. The same for the cost. */
  price: number
  cost: number
  /**
   * In ten-thousandths of the cost, and below zero for a loss: a price of 500 on a cost of 400
   * gives 2500.
   */
  markup: number | null
}

/** How many stock items are read in one question. */
const ITEMS = 1000

const readPriceAgainstCost = async (read: MetricRead): Promise<MetricReading<PriceAgainstCostFigure>> => {
  const moved = await readHeld(read)
  const ids = moved.map(({ stockItemId }) => stockItemId)
  // The ids go to the database in groups of at most `ITEMS`, and the packs that come back are
  // keyed by stock item.
  const delivered = new Map(
    (await inTurns(ids, ITEMS, part => lastDelivered(read.db, { day: asOfDay(read) }, part))).map(pack => [
      pack.id,
      pack,
    ]),
  )
  // No day is passed here: prices are today's, even where the delivery beside them is from an
  // earlier period.
  const prices = new Map(await inTurns(ids, ITEMS, async part => [...(await readPrices(read.db, part))]))
  const parts = moved.flatMap(({ stockItemId, productId }) => {
    const { pack_level: pack = null, cost_per_pack: cost = null } = delivered.get(stockItemId) ?? {}
    // Only a price for the very pack that was delivered will do, as the price of a strip says
    // nothing beside the cost of a box.
    const priced = prices.get(stockItemId)?.find(({ packLevel }) => pack !== null && samePackLevel(packLevel, pack))
    // The check is for null, so a delivery that cost 0 stays in. What is dropped here is counted
    // again for the note below.
    if (cost === null || !priced) return []
    const { price } = priced
    const figure = {
      stockItems: 1,
      atOrBelowCost: price <= cost ? 1 : 0,
      price,
      cost,
      markup: shareOf(price - cost, cost),
    }
    return [{ stockItemId, productId, figure }]
  })
  // The markup comes from the sums and isn't an average of markups. Prices of 500 and 100 on costs
  // of 400 and 200 give 0, though the items stand at 2500 and -5000.
  const add = (figures: readonly PriceAgainstCostFigure[]): PriceAgainstCostFigure => {
    const all = addFields({ stockItems: 0, atOrBelowCost: 0, price: 0, cost: 0, markup: null }, figures)
    return { ...all, markup: shareOf(all.price - all.cost, all.cost) }
  }
  // With five items moved and three compared, the note tells of two out of five. `moved` was
  // filtered already, so the note needn't look at the parts that `readingOf` keeps.
  const count = moved.length - parts.length
  return readingOf(read, parts, {
    add,
    notes: () => leftOutNote('cost', { count, amount: count, whole: moved.length }),
  })
}

const BY_GOODS: Pick<MetricDefinition, 'breakdowns' | 'filters' | 'permission' | 'privacy' | 'leavesOut'> = {
  breakdowns: ['product', 'stockItem'],
  filters: ['product', 'stockItem'],
  permission: 'viewCostsAndMargins',
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'cost',
}

export const stockValue: Metric<StockValueFigure> = {
  ...BY_GOODS,
  summary: 'What the stock is worth, and how much of it has expired.',
  definition:
    'All stock above zero at the end of the last day, or now if that is still to come, at average cost, with what is in date and what has expired apart. Stock whose cost is not on record is told of apart. Without the permission to see costs and margins only items and base units are given. Without names, rows leave out medicine that was ever dispensed; the total keeps it.',
  quantityForm: true,
  read: readStockValueMetric,
}

/**
 * There is no form with quantities only, since without prices and costs hardly anything would be
 * left to tell.
 */
export const priceAgainstCost: Metric<PriceAgainstCostFigure> = {
  ...BY_GOODS,
  summary: 'What stock items sell for beside what they cost, and which sell at a loss.',
  definition:
    "Of each stock item one pack, as it was delivered last up to the last day, or up to today if that is still to come: today's price of it, tax included, beside what that delivery cost. Those without a delivery, a cost or a price for that pack are told of apart. It needs the permission to see costs and margins. Without names, rows leave out medicine that was ever dispensed; the total keeps it.",
  quantityForm: false,
  read: readPriceAgainstCost,
}
