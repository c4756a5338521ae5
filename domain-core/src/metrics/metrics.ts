/** Every figure that an owner can ask for from afar, in the order in which they are offered. */
import { refuse } from '../vocabulary/refusal.ts'
import { stockAdjustments } from './adjustments.ts'
import { expiringBatches, stockItemBatches } from './batches.ts'
import { boughtTogether } from './bought-together.ts'
import { compliance } from './compliance.ts'
import {
  creditAccountHistory,
  creditAgeing,
  creditNearLimit,
  creditOverLimit,
  creditOwed,
  creditQuiet,
} from './credit.ts'
import { deliveryList } from './deliveries.ts'
import { discounts } from './discounts.ts'
import { expiryRisk } from './expiry.ts'
import { margin } from './margin.ts'
import { missingStock } from './missing-stock.ts'
import type { MetricDefinition } from './reading.ts'
import { basket, momoWithoutReference, paymentMethods, receipts } from './receipts.ts'
import { creditSaleList, returnList, saleList, staffActivity, voidList } from './records.ts'
import { reversalTiming } from './reversal-timing.ts'
import { returns, voids } from './reversals.ts'
import { runOutBeforeDelivery } from './run-out.ts'
import { sales, salesComparison, unitsSold } from './sales.ts'
import { shrinkage } from './shrinkage.ts'
import { daysOfCover, deadStock, movers, productPerformance, reorder, stockOuts } from './stock-figures.ts'
import { priceAgainstCost, stockValue } from './stock-value.ts'
import { supplierCost, supplierPriceChange } from './supplier-cost.ts'
import { tillSessionList, tillVariance } from './tills.ts'

/**
 * Each key is the name by which a figure is asked for, and the shorthand ties it to the imported
 * constant, so renaming a constant also renames the figure for whoever asks. The order of the keys
 * carries over into METRIC_NAMES and METRIC_CATALOGUE. There is no type annotation, because one
 * with plain string keys would widen MetricName to string.
 */
export const METRICS = {
  sales,
  salesComparison,
  receipts,
  paymentMethods,
  discounts,
  voids,
  returns,
  unitsSold,
  daysOfCover,
  reorder,
  stockOuts,
  expiryRisk,
  deadStock,
  movers,
  productPerformance,
  margin,
  stockValue,
  priceAgainstCost,
  supplierCost,
  missingStock,
  stockAdjustments,
  shrinkage,
  tillVariance,
  reversalTiming,
  momoWithoutReference,
  compliance,
  creditOwed,
  creditAgeing,
  creditOverLimit,
  creditQuiet,
  creditNearLimit,
  basket,
  boughtTogether,
  runOutBeforeDelivery,
  supplierPriceChange,
  saleList,
  creditSaleList,
  voidList,
  returnList,
  creditAccountHistory,
  stockItemBatches,
  expiringBatches,
  deliveryList,
  tillSessionList,
  staffActivity,
} as const

/**
 * Follows the keys of METRICS, so an entry added there is accepted here and in metricNamed without
 * another edit.
 */
export type MetricName = keyof typeof METRICS

/**
 * Object.keys is typed as string[], hence the cast, which holds because METRICS is one literal
 * with just these keys.
 */
export const METRIC_NAMES = Object.keys(METRICS) as MetricName[]

/** The description of each figure. */
export const METRIC_CATALOGUE = Object.fromEntries(
  Object.entries(METRICS).map(([name, { read: _, ...definition }]) => [name, definition]),
) as Readonly<Record<MetricName, MetricDefinition>>

/**
 * Looks the name up in the list instead of indexing METRICS, so inherited keys such as "toString"
 * are refused, as are values that are not strings. The match is exact: "sales" is found and
 * "Sales" is refused.
 */
export const metricNamed = (name: unknown): MetricName =>
  METRIC_NAMES.find(one => one === name) ?? refuse('unknownQuery', 'There is no such figure.')
