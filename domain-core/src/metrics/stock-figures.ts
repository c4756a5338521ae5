/** The lists about stock, added up for an owner: as of a period's last day, or of today if that is still to come. */
import { readAbc } from '../analytics/lists/abc.ts'
import { readDeadStock } from '../analytics/lists/dead-stock.ts'
import {
  daysOfCover as coverOf,
  ENOUGH_DAYS,
  type Figures,
  hasHistory,
  readFigures,
} from '../analytics/lists/demand-figures.ts'
import { readEveryMover } from '../analytics/lists/movers.ts'
import { readReorderSuggestions } from '../analytics/lists/reorder-suggestions.ts'
import type { ReadOptions } from '../analytics/lists/stock-lists.ts'
import { readStockOuts } from '../analytics/lists/stock-outs.ts'
import { MOVER_KINDS } from '../vocabulary/lists.ts'
import {
  addFields,
  asOfDay,
  isFull,
  type Metric,
  type MetricDefinition,
  type MetricRead,
  type MetricReading,
} from './reading.ts'
import { costNote, itemsAsked, readingOf } from './stock-parts.ts'

/** How the lists are asked by a metric: for all rows at once. */
export const listsFor = (read: MetricRead) => {
  // A filter is copied only when it is set, so the lists get no key with an undefined value. A
  // stock item and a product can both be given.
  const { stockItem, product } = read.filters
  const only = { ...(stockItem !== undefined && { stockItem }), ...(product !== undefined && { product }) }
  const options: ReadOptions = { whole: true, only }
  return { reading: { db: read.db, scope: read }, asked: { day: asOfDay(read) }, options }
}

/** How fast the stock items asked for sell. */
export const readDemandFigures = async (read: MetricRead): Promise<Figures[]> =>
  readFigures({ db: read.db, scope: read }, asOfDay(read), await itemsAsked(read))

/**
 * The same shape serves one stock item and a sum of many. One item has a 1 or a 0 in each count,
 * so that adding them up gives the numbers of items.
 */
export interface DaysOfCoverFigure {
  stockItems: number
  /** How many had stock on too few days to tell. */
  notEnoughHistory: number
  /**
   * How many stock items have a cover at all. The shortest cover is taken from these.
   */
  withCover: number
  /** Null where nothing sells. */
  shortestCover: number | null
}

const readDaysOfCover = async (read: MetricRead): Promise<MetricReading<DaysOfCoverFigure>> => {
  const parts = (await readDemandFigures(read)).map(item => {
    // Null for an item whose cover cannot be told. It still counts in stockItems, but not in
    // withCover.
    const cover = coverOf(item)
    const notEnoughHistory = hasHistory(item) ? 0 : 1
    return {
      ...item,
      figure: { stockItems: 1, notEnoughHistory, withCover: cover === null ? 0 : 1, shortestCover: cover },
    }
  })
  // Counts can be added, but the shortest cover has to be picked. Items with covers of 12, null
  // and 5 give three stock items, two with cover and a shortest of 5.
  const add = (figures: readonly DaysOfCoverFigure[]): DaysOfCoverFigure => {
    // The empty list in place of null makes flatMap drop the item. Otherwise Math.min would take
    // null for 0 and report stock that lasts no days.
    const covers = figures.flatMap(({ shortestCover }) => shortestCover ?? [])
    // The test for an empty list is needed because reduce without a starting value throws on one.
    const shortestCover = covers.length === 0 ? null : covers.reduce((least, cover) => Math.min(least, cover))
    // The picked cover must come after the spread, as it replaces whatever addFields made of that
    // field.
    return {
      ...addFields({ stockItems: 0, notEnoughHistory: 0, withCover: 0, shortestCover: null }, figures),
      shortestCover,
    }
  }
  return readingOf(read, parts, { add })
}

export interface ReorderFigure {
  stockItems: number
  /** In base units, before they are rounded to packs. */
  shortBy: number
}

const readReorder = async (read: MetricRead): Promise<MetricReading<ReorderFigure>> => {
  const { reading, asked, options } = listsFor(read)
  const { rows } = await readReorderSuggestions(reading, asked, options)
  // What is short is moved into the figure, and the rest of the row goes along so that readingOf
  // can still tell which item it belongs to.
  const parts = rows.map(({ shortBy, ...item }) => ({ ...item, figure: { stockItems: 1, shortBy } }))
  return readingOf(read, parts, { add: figures => addFields({ stockItems: 0, shortBy: 0 }, figures) })
}

/**
 * Added over items, daysOut is a sum of days for each item: two items that were out for 3 and 4
 * days on the same dates give 7.
 */
export interface StockOutsFigure {
  stockItems: number
  daysOut: number
  notEnoughHistory: number
  /** Null in the form with quantities only. */
  lostValue: number | null
}

const readStockOutsMetric = async (read: MetricRead): Promise<MetricReading<StockOutsFigure>> => {
  const { reading, asked, options } = listsFor(read)
  const full = isFull(read)
  // Money is asked for in the full form alone, so the lost value is not even requested for someone
  // who gets quantities only.
  const { rows } = await readStockOuts(reading, asked, { ...options, money: full })
  // In the full form a missing lost value counts as 0, so the items can be added. In the other
  // form it stays null, since a 0 would claim that nothing was lost.
  const parts = rows.map(({ daysOut, inStockDays, salesLost, ...item }) => ({
    ...item,
    figure: {
      stockItems: 1,
      daysOut,
      notEnoughHistory: inStockDays < ENOUGH_DAYS ? 1 : 0,
      lostValue: full ? (salesLost?.value ?? 0) : null,
    },
  }))
  // The start of the sum follows the same choice of 0 or null as the parts, so a reading without
  // any stock-outs also shows null in the form with quantities only.
  const none = { stockItems: 0, daysOut: 0, notEnoughHistory: 0, lostValue: full ? 0 : null }
  return readingOf(read, parts, { add: (figures: readonly StockOutsFigure[]) => addFields(none, figures) })
}

export interface MoversFigure {
  fast: number
  slow: number
  notEnoughHistory: number
}

const readMoversMetric = async (read: MetricRead): Promise<MetricReading<MoversFigure>> => {
  const { reading, asked, options } = listsFor(read)
  // Reads once and gives back a function that hands out the items of each kind, so the three
  // counts come from the same ranking.
  const moversOf = await readEveryMover(reading, { ...asked, words: [], only: options.only ?? {} })
  const none: MoversFigure = { fast: 0, slow: 0, notEnoughHistory: 0 }
  // The kind is used as the name of the field to set, so each value of MOVER_KINDS has to be a
  // field of MoversFigure. An item of the kind 'slow' gives fast 0, slow 1 and notEnoughHistory 0.
  const parts = MOVER_KINDS.flatMap(kind => moversOf(kind).map(item => ({ ...item, figure: { ...none, [kind]: 1 } })))
  return readingOf(read, parts, { add: figures => addFields(none, figures) })
}

export interface DeadStockFigure {
  stockItems: number
  /** On the shelves for less than 90 days. */
  newer: number
  onHand: number
  /** Null in the form with quantities only. */
  value: number | null
  /**
   * How many stock items have no cost on record. They add 0 to the value, so the value is a lower
   * bound while this is above zero.
   */
  unknownCost: number | null
}

const readDeadStockMetric = async (read: MetricRead): Promise<MetricReading<DeadStockFigure>> => {
  const { reading, asked, options } = listsFor(read)
  const full = isFull(read)
  const { rows } = await readDeadStock(reading, asked, { ...options, costs: full })
  // The default turns a missing value into null, so that one test for null covers both.
  const parts = rows.map(({ onHand, newerThan90Days, value = null, ...item }) => {
    // Unknown means that costs were asked for and this one is not there. In the form with
    // quantities only, the value is missing for every item and that tells nothing about its cost.
    const unknown = full && value === null
    const money = full ? { value: value ?? 0, unknownCost: unknown ? 1 : 0 } : { value: null, unknownCost: null }
    const figure = { stockItems: 1, newer: newerThan90Days ? 1 : 0, onHand, ...money }
    // `units` and `unknown` stand beside the figure for costNote, which needs them to tell what
    // the value leaves out. They are not part of the figure itself.
    return { ...item, units: onHand, unknown, figure }
  })
  const money = full ? 0 : null
  // Both money fields begin at 0 or at null together, as they do in each part, so an empty list
  // has the right form too.
  const none: DeadStockFigure = { stockItems: 0, newer: 0, onHand: 0, value: money, unknownCost: money }
  return readingOf(read, parts, {
    add: (figures: readonly DeadStockFigure[]) => addFields(none, figures),
    notes: costNote,
  })
}

export interface ProductPerformanceFigure {
  /** Without tax, less returns. */
  sales: number
  stockItems: number
  classA: number
  classB: number
  classC: number
}

const readProductPerformance = async (read: MetricRead): Promise<MetricReading<ProductPerformanceFigure>> => {
  const { reading, asked, options } = listsFor(read)
  // Money is asked for without a look at the form, because this metric has no form with quantities
  // only: a reading needs the permission to export data.
  const { rows } = await readAbc(reading, asked, { ...options, money: true })
  const none: ProductPerformanceFigure = { sales: 0, stockItems: 0, classA: 0, classB: 0, classC: 0 }
  // The letter of the class completes the name of the field, so an item in class B sets classB to
  // 1 and leaves the other two at 0. An item without sales counts with 0 and keeps its class.
  const parts = rows.map(({ sales = 0, abc, ...item }) => ({
    ...item,
    figure: { ...none, sales, stockItems: 1, [`class${abc}`]: 1 },
  }))
  return readingOf(read, parts, { add: figures => addFields(none, figures) })
}

/**
 * Spread as the first entry of each metric below, so a metric that needs its own breakdowns,
 * filters or privacy can set them after it. Put last, the spread would override them.
 */
const BY_GOODS: Pick<MetricDefinition, 'breakdowns' | 'filters' | 'privacy'> = {
  breakdowns: ['product', 'stockItem'],
  filters: ['product', 'stockItem'],
  privacy: { kind: 'totalsOnly' },
}

/**
 * This sentence and the next are part of all the definitions below, so a change to the day or to
 * the 90 days has to be true for each of those metrics.
 */
const AS_OF = 'As of the last day, or of today if that is still to come, by the 90 days up to it.'
const NO_NAMES = 'Without names, rows leave out medicine that was ever dispensed; the total keeps it.'

export const daysOfCover: Metric<DaysOfCoverFigure> = {
  ...BY_GOODS,
  summary: 'How many days the stock will last at the rate at which it sells.',
  definition: `The fewest days that any stock item lasts, counting only stock in date, at what it sold on its days in stock. Those with fewer than 14 such days are told of apart. ${AS_OF} It needs the permission to see stock analytics. ${NO_NAMES}`,
  permission: 'viewStockAnalytics',
  quantityForm: false,
  leavesOut: 'dispensed',
  read: readDaysOfCover,
}

export const reorder: Metric<ReorderFigure> = {
  ...BY_GOODS,
  summary: 'How many stock items should be ordered now, and how much is short.',
  definition: `Stock items below their own reorder level, or below what the pharmacy wants in stock for its usual sales where they have none, in base units before they are rounded to packs. ${AS_OF} It needs the permission to see stock analytics. ${NO_NAMES}`,
  permission: 'viewStockAnalytics',
  quantityForm: false,
  leavesOut: 'dispensed',
  read: readReorder,
}

/**
 * Here the form with quantities only is allowed: items and days are still given, and lostValue is
 * null.
 */
export const stockOuts: Metric<StockOutsFigure> = {
  ...BY_GOODS,
  summary: 'What ran out, for how many days, and what sales that cost.',
  definition: `Stock items that began a day without stock, with all such days; the day on which one first came in is one of them. A day on which the last was sold is not. Sales lost are what they would have sold on those days at their usual rate and today's price, tax included; those with fewer than 14 days in stock add nothing to them. ${AS_OF} Without the permission to export data only items and days are given. ${NO_NAMES}`,
  permission: 'exportData',
  quantityForm: true,
  leavesOut: 'dispensed',
  read: readStockOutsMetric,
}

export const movers: Metric<MoversFigure> = {
  ...BY_GOODS,
  summary: 'How many stock items sell fast, and how many slowly.',
  definition: `Of all that holds stock, ranked by what it sold a day: the first fifth is fast and the last fifth slow. Those with fewer than 14 days in stock are told of apart. ${AS_OF} It needs the permission to see stock analytics. ${NO_NAMES}`,
  permission: 'viewStockAnalytics',
  quantityForm: false,
  leavesOut: 'dispensed',
  read: readMoversMetric,
}

/**
 * What is left out is named as 'cost' here, and not 'dispensed' as in the other metrics of this
 * group. It goes with costNote, which the reading hands on as its notes.
 */
export const deadStock: Metric<DeadStockFigure> = {
  ...BY_GOODS,
  summary: 'Stock that did not sell at all, and what it is worth.',
  definition: `Stock items that hold stock and sold nothing, at average cost. Those whose cost is not on record are told of apart, and so are those that came in less than 90 days before. ${AS_OF} Without the permission to see costs and margins only items and base units are given. ${NO_NAMES}`,
  permission: 'viewCostsAndMargins',
  quantityForm: true,
  leavesOut: 'cost',
  read: readDeadStockMetric,
}

export const productPerformance: Metric<ProductPerformanceFigure> = {
  ...BY_GOODS,
  summary: 'Which stock items bring in most of the sales.',
  definition: `Ranked by sales without the tax that was charged, less returns: class A brings in the first 80 %, B the next 15 % and C the rest. ${AS_OF} It needs the permission to export data. ${NO_NAMES}`,
  permission: 'exportData',
  quantityForm: false,
  leavesOut: 'dispensed',
  read: readProductPerformance,
}
