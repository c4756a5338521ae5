/**
 * How fast stock items sell: what each sold over the 90 days up to the one asked for, on how many of them it was in stock,
 * and what it held at their end. Most lists about stock go by these figures.
 */
import { inTurns } from '../../database/turns.ts'
import { windowUpTo } from './days.ts'
import { daysOutOver, readLowDays } from './days-out.ts'
import { readHeldStock } from './held-stock.ts'
import type { Demand } from './questions.ts'
import type { Item, Reading } from './stock-lists.ts'
import { readUnitsSold } from './units-sold.ts'

/** With fewer days in stock nobody can tell how fast something sells. */
export const ENOUGH_DAYS = 14
/** How many stock items are read in one question, for which a sale waits. */
const ITEMS = 100

export interface Figures extends Item {
  /** Nothing of it moved before these days. */
  isNew: boolean
  daysOut: number
  inStockDays: number
  /** How much it sold on days with stock, and on all days. */
  units: number
  allUnits: number
  /** Below zero after selling more than there was. */
  onHand: number
  /** How much of that has not expired. */
  unexpired: number
  rate: number | null
}

/** Answers the figures in the order of the items. */
export const readFigures = async (
  { db, scope: { pharmacyId } }: Reading,
  day: string,
  items: readonly Item[],
): Promise<Figures[]> => {
  const window = windowUpTo(day)
  const ids = items.map(({ stockItemId }) => stockItemId)
  const held = await readHeldStock(db, day, ids)
  const lowDays = Map.groupBy(
    await inTurns(ids, ITEMS, part => readLowDays(db, window, part)),
    low => low.stock_item_id,
  )
  const countDaysOut = daysOutOver(window)
  const counted = items.map(({ stockItemId, productId }) => {
    const { firstMoved = null, onHand = 0, unexpired = 0, rate = null } = held.get(stockItemId) ?? {}
    const isNew = firstMoved === null || firstMoved >= window.first
    const daysOut = countDaysOut(firstMoved, lowDays.get(stockItemId) ?? [])
    return { stockItemId, productId, isNew, onHand, unexpired, rate, ...daysOut }
  })
  const sold = await readUnitsSold(db, pharmacyId, window, counted)
  return counted.map((item, at) => {
    const { units, allUnits } = sold[at]!
    return { ...item, units: Math.max(units, 0), allUnits: Math.max(allUnits, 0) }
  })
}

export const hasHistory = ({ inStockDays }: Figures): boolean => inStockDays >= ENOUGH_DAYS

/** `a * b / c` rounded down, also where the product is more than a number can hold. */
export const wholeTimes = (a: number, b: number, c: number): number => Number((BigInt(a) * BigInt(b)) / BigInt(c))

/** How many days the stock in date lasts; null without enough history, and for an item that doesn't sell. */
export const daysOfCover = (item: Figures): number | null =>
  hasHistory(item) && item.units > 0 ? wholeTimes(item.unexpired, item.inStockDays, item.units) : null

/** How many base units an item with enough history sells a day, in millionths. */
export const rateOfSale = ({ units, inStockDays }: Figures): number => wholeTimes(units, 1_000_000, inStockDays)

export const demandOf = (item: Figures): Demand => {
  const { inStockDays, units } = item
  return hasHistory(item)
    ? { state: 'enough', inStockDays, units, daysOfCover: daysOfCover(item) }
    : { state: 'notEnoughHistory', inStockDays }
}
