/**
 * The questions and answers of the lists about stock. They all look at the 90 days up to the day asked for. Quantities are
 * in base units, and money in minor units.
 */
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { ProductRecord } from '../../catalogue/products.ts'
import type {
  ABC_BASES,
  ABC_CLASSES,
  ABC_SORTS,
  DEAD_STOCK_SORTS,
  DEMAND_HISTORY_FILTERS,
  DEMAND_SORTS,
  EXPIRY_RISK_FILTERS,
  EXPIRY_RISK_SORTS,
  EXPIRY_RISK_STOCK,
  ListPage,
  MOVER_KINDS,
  REORDER_SORTS,
  STOCK_OUT_SORTS,
} from '../../vocabulary/lists.ts'

export interface StockQuestion {
  /** "YYYY-MM-DD". */
  day: string
  text?: string | null
  limit?: number
  after?: string | null
}

export interface StockRow extends Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'baseUnit'> {
  stockItemId: string
}

/** How fast something sells, once it has been in stock for long enough to tell. */
export type Demand =
  | { state: 'notEnoughHistory'; inStockDays: number }
  /** `units` were sold on the days in stock. `daysOfCover` is null for an item that sold nothing. */
  | { state: 'enough'; inStockDays: number; units: number; daysOfCover: number | null }

export interface DemandQuestion extends StockQuestion {
  filter?: (typeof DEMAND_HISTORY_FILTERS)[number] | null
  sort?: (typeof DEMAND_SORTS)[number] | null
}

export interface DemandRow extends StockRow {
  onHand: number
  /** How much of it has not expired. */
  unexpired: number
  demand: Demand
}

export interface StockOutsQuestion extends StockQuestion {
  sort?: (typeof STOCK_OUT_SORTS)[number] | null
}

export interface StockOutRow extends StockRow {
  daysOut: number
  inStockDays: number
  /** Null without enough history, and when the pack has no price. */
  salesLost: {
    pack: { packLevel: string; baseUnits: number }
    packs: number
    /** Only for those who may export data. */
    value?: number
  } | null
}

export interface ReorderQuestion extends StockQuestion {
  sort?: (typeof REORDER_SORTS)[number] | null
  /** Puts stock items first that this supplier delivered last. */
  supplierId?: string | null
}

export interface ReorderRow extends StockRow {
  onHand: number
  unexpired: number
  demand: Demand
  daysOfCover: number | null
  /** The stock item's own reorder level, or else the pharmacy's cover target. */
  target: { kind: 'reorderLevel'; baseUnits: number } | { kind: 'coverTarget'; days: number }
  shortBy: number
  /** The whole packs, of `baseUnits` each, that make up for it. */
  order: { packLevel: string; baseUnits: number; packs: number }
  packLevels: PackLevel[]
  /** Whether the supplier asked for delivered it last. */
  fromSupplier: boolean
}

export interface ExpiryRiskQuestion extends StockQuestion {
  stock?: (typeof EXPIRY_RISK_STOCK)[number] | null
  /** For stock in date only, as is `withinDays`. */
  filter?: (typeof EXPIRY_RISK_FILTERS)[number] | null
  sort?: (typeof EXPIRY_RISK_SORTS)[number] | null
  /** How far to look ahead; else as far as the pharmacy's settings say. */
  withinDays?: number | null
}

export interface ExpiryRiskRow extends StockRow {
  batchId: string
  batchNumber: string | null
  expiry: string
  /** Below zero once it has expired. */
  daysLeft: number
  quantity: number
  /** How much will probably be left when it expires. */
  atRisk: number
  /** The cost of that; null when it isn't known. Only for people who may see costs. */
  value?: number | null
}

export interface AbcQuestion extends StockQuestion {
  basis?: (typeof ABC_BASES)[number] | null
  abc?: (typeof ABC_CLASSES)[number] | null
  sort?: (typeof ABC_SORTS)[number] | null
}

export interface AbcRow extends StockRow {
  rank: number
  abc: (typeof ABC_CLASSES)[number]
  /** The value that it is ranked by. Only for people who may see it. */
  value?: number
  /** Without tax; only for those who may export data. */
  sales?: number
  /** Only in a ranking by margin. */
  cost?: number
}

export interface AbcPage extends ListPage<AbcRow> {
  basis: (typeof ABC_BASES)[number]
  /** The sum of all values. Only for people who may see `value`. */
  grandValue?: number
  /** What a ranking by margin leaves out, since its cost isn't known; null in a ranking by sales. */
  unknownCost: { stockItems: number; lines: number; sales?: number } | null
}

export interface MoversQuestion extends StockQuestion {
  kind?: (typeof MOVER_KINDS)[number] | null
}

export interface MoverRow extends StockRow {
  onHand: number
  demand: Demand
  /** Among all that hold stock, whatever was searched for; null without enough history. */
  rank: { place: number; of: number } | null
}

export interface DeadStockQuestion extends StockQuestion {
  sort?: (typeof DEAD_STOCK_SORTS)[number] | null
}

export interface DeadStockRow extends StockRow {
  onHand: number
  newerThan90Days: boolean
  /** The cost of the stock; null when it isn't known. Only for people who may see costs. */
  value?: number | null
}

/** Any of these lists, as the core is asked for it. */
export type StockListQuestion =
  | ({ type: 'reorderSuggestions' } & ReorderQuestion)
  | ({ type: 'demand' } & DemandQuestion)
  | ({ type: 'stockOuts' } & StockOutsQuestion)
  | ({ type: 'expiryRisk' } & ExpiryRiskQuestion)
  | ({ type: 'abc' } & AbcQuestion)
  | ({ type: 'movers' } & MoversQuestion)
  | ({ type: 'deadStock' } & DeadStockQuestion)
