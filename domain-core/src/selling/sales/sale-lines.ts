/**
 * Prices the lines of a sale and picks the batch that each comes out of. Nothing is written here.
 *
 * 1. A line sells at its list price, or at a changed one that was approved for exactly that line.
 * 2. A line comes out of one batch, as a whole. Later lines go on from what earlier ones took.
 * 3. A sale is never refused for want of stock: what is on the counter is there, whatever the records say.
 */
import { type PackLevel, packLevelNamed, samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { ProductRecord } from '../../catalogue/products.ts'
import type { FindStockItem, StockItem } from '../../catalogue/stock-items.ts'
import type { Transaction } from '../../database/tables.ts'
import {
  type BatchView,
  pickBatch,
  readBatches,
  readHeldBatches,
  sellableQuantity,
} from '../../stock/batches/batches.ts'
import { isPrice, isQuantity, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Approval, TakeApproval } from '../approvals/approval.ts'
import { percentOf } from './percent.ts'
import type { PriceChange } from './sale-price-changes.ts'
import { lineEnteredOf, type SaleLine } from './sales.ts'

/** A line as the counter asks for it. */
export interface RequestedLine {
  stockItemId: string
  packLevel: string
  /** Packs of that level. */
  quantity: number
  /** Left out, the batch is picked. */
  batchId?: string
  priceChange?: { unitPrice: number; approvalId: string }
  entered?: string
}

export interface PricedLine {
  line: Omit<SaleLine, 'medicine' | 'tax'>
  product: ProductRecord
}

/** A stock item that the sale took below zero, with the quantity that is left. */
export interface WentBelowZero {
  stockItemId: string
  quantity: number
}

interface Picking {
  /** On record before the sale. */
  quantity: number
  /** The batches with stock; once they are all used up, every batch. */
  batches: readonly BatchView[]
  all: boolean
  taken: Map<string, number>
  sold: number
}

export interface SalePicking {
  pick(trx: Transaction, item: StockItem, baseUnits: number, batchId: unknown): Promise<string | null>
  /** The stock items that the sale took below zero, in the order of its lines. */
  belowZero(): WentBelowZero[]
  /** The stock items of which more was sold than there was on record. */
  oversold(): string[]
}

export const openSalePicking = (today: string): SalePicking => {
  const items = new Map<string, Picking>()

  const pickingOf = async (trx: Transaction, { stockItemId, quantity }: StockItem): Promise<Picking> => {
    const known = items.get(stockItemId)
    if (known) return known
    const batches = await readHeldBatches(trx, stockItemId, today)
    const picking = { quantity, batches, all: false, taken: new Map(), sold: 0 }
    items.set(stockItemId, picking)
    return picking
  }

  const readAll = async (trx: Transaction, stockItemId: string, picking: Picking): Promise<void> => {
    if (picking.all) return
    picking.batches = await readBatches(trx, stockItemId, today)
    picking.all = true
  }

  const chosen = async (trx: Transaction, stockItemId: string, picking: Picking, batchId: unknown) => {
    const find = () => picking.batches.find(batch => batch.batchId === batchId)
    if (!find()) await readAll(trx, stockItemId, picking)
    const batch = find() ?? refuse('unknownBatch', `The Stock Item has no Batch ${batchId}.`)
    if (batch.expired) {
      refuse('batchExpired', `Batch ${batch.batchNumber} expired on ${batch.expiry}, so it can't be sold.`)
    }
    return batch
  }

  const next = async (trx: Transaction, stockItemId: string, picking: Picking) => {
    const batch = pickBatch(picking.batches, picking.taken)
    if (batch && batch.quantity > (picking.taken.get(batch.batchId) ?? 0)) return batch
    await readAll(trx, stockItemId, picking)
    return pickBatch(picking.batches, picking.taken)
  }

  return {
    pick: async (trx, item, baseUnits, batchId) => {
      const { stockItemId } = item
      const picking = await pickingOf(trx, item)
      const batch = await (batchId === undefined || batchId === null
        ? next(trx, stockItemId, picking)
        : chosen(trx, stockItemId, picking, batchId))
      picking.sold += baseUnits
      if (batch) picking.taken.set(batch.batchId, (picking.taken.get(batch.batchId) ?? 0) + baseUnits)
      return batch?.batchId ?? null
    },

    belowZero: () =>
      [...items]
        .map(([stockItemId, { quantity, sold }]) => ({ stockItemId, before: quantity, quantity: quantity - sold }))
        .filter(({ before, quantity }) => before >= 0 && quantity < 0)
        .map(({ stockItemId, quantity }) => ({ stockItemId, quantity })),

    oversold: () =>
      [...items]
        .filter(([, { quantity, batches, sold }]) => sold > sellableQuantity(quantity, batches))
        .map(([stockItemId]) => stockItemId),
  }
}

export interface LinePricing {
  findStockItem: FindStockItem
  takeApproval: TakeApproval
  picking: SalePicking
}

export const priceLines = async (
  trx: Transaction,
  requested: readonly RequestedLine[],
  { findStockItem, takeApproval, picking }: LinePricing,
): Promise<PricedLine[]> => {
  const approvalsUsed = new Set<string>()

  const approvalOf = (stockItemId: string, packLevel: string, change: { unitPrice: number; approvalId: string }) => {
    const { approvalId } = change
    if (approvalsUsed.has(approvalId)) refuse('invalidApproval', 'Each price change needs its own approval.')
    // -1 was never approved, so anything that is no price is refused.
    const unitPrice = isPrice(change.unitPrice) ? change.unitPrice : -1
    const approval = takeApproval(approvalId, { kind: 'priceChange', stockItemId, packLevel, unitPrice })
    approvalsUsed.add(approvalId)
    return { unitPrice, approval }
  }

  const priced: PricedLine[] = []
  for (const request of requested) {
    const asked = Object(request) as RequestedLine
    const { quantity } = asked
    if (!isWholeNumber(quantity, 1)) refuse('invalidQuantity', 'Quantities are whole numbers above zero.')
    const item = await findStockItem(trx, asked.stockItemId)
    const { stockItemId, product } = item
    const { level, listPrice } = levelSold(item, asked.packLevel)
    const baseUnitQuantity = quantity * level.baseUnits
    const changed = asked.priceChange ? approvalOf(stockItemId, level.name, asked.priceChange) : null
    const unitPrice = changed?.unitPrice ?? listPrice
    const lineTotal = quantity * unitPrice
    const sums = [baseUnitQuantity, lineTotal, quantity * listPrice]
    if (!isQuantity(quantity) || !isPrice(listPrice) || !sums.every(isSum)) refuseTooMuch()
    priced.push({
      product,
      line: {
        stockItemId,
        packLevel: level.name,
        quantity,
        baseUnitsPerPack: level.baseUnits,
        baseUnitQuantity,
        unitPrice,
        lineTotal,
        batchId: await picking.pick(trx, item, baseUnitQuantity, asked.batchId),
        listPrice,
        priceChange: changed && priceChangeOf(quantity * listPrice, lineTotal, changed.approval),
        entered: lineEnteredOf(asked.entered),
      },
    })
  }
  return priced
}

/** A barcode scanned into a quantity's field makes such numbers. */
export const refuseTooMuch = (): never =>
  refuse('invalidQuantity', 'That is more than a Sale can hold: look at the quantities again.')

/** The pack as the product spells it now, however it was asked for, and its list price here. */
export const levelSold = (
  { packLevels, prices }: StockItem,
  asked: unknown,
): { level: PackLevel; listPrice: number } => {
  const name = typeof asked === 'string' ? asked.trim() : ''
  const level = packLevelNamed(packLevels, name)
  const price = prices.find(({ packLevel }) => samePackLevel(packLevel, name))
  return level && price
    ? { level, listPrice: price.price }
    : refuse('packLevelNotSold', `This Stock Item isn't sold by the ${name}.`)
}

const priceChangeOf = (listTotal: number, lineTotal: number, approval: Approval): PriceChange => ({
  amount: listTotal - lineTotal,
  percent: percentOf(listTotal - lineTotal, listTotal),
  approval,
})
