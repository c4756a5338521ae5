/** The lines of a sale in the making: what they hold, what they cost, and what they would take out of stock. */
import type { LineEntered, MedicineAttributes } from '@corvessa/domain-core/rules'
import type { AnswerOf, RowOf } from '../../../../kit/clients/writer-client.ts'
import { productMedicineAttributes } from '../../../../kit/formats/country.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'

export type Product = RowOf<'searchProducts'>

/** A pack of a product that was scanned, typed or tapped. */
export interface PickedPack {
  product: Product
  packLevel: string
  quantity: number
  entered: LineEntered
  /** When it was picked. It comes into the basket later if it has to get its first price. */
  at: number
  /** The barcode, when it was scanned. */
  gtin?: string
}

/** What a line sells: a stock item by one of its packs. A basket has at most one line of it. */
export interface SoldItem {
  stockItemId: string
  productId: string
  packLevel: string
  /** With its strength. */
  name: string
  baseUnitsPerPack: number
  /** The list price of one pack. */
  unitPrice: number
  medicine: MedicineAttributes
}

export interface BasketItem extends SoldItem {
  /** Packs, 1 or more. */
  quantity: number
  /** How it came into the basket first. */
  entered: LineEntered
  /** The batch that a person picked; left out, the system picks one. */
  batchId?: string
  /** An approved price for one pack, in place of the list price. */
  priceChange?: PriceChange
}

export interface PriceChange {
  unitPrice: number
  approvalId: string
}

export type Basket = readonly BasketItem[]

/** A stock item's batches, as they were when it came into the basket. */
export type SaleStockRecord = AnswerOf<'stockItemBatches'> & { baseUnit: string }

export const priceOf = ({ stockItem }: Pick<Product, 'stockItem'>, packLevel: string): number | undefined =>
  stockItem?.prices.find(price => price.packLevel === packLevel)?.price

/** Null while the pack has no price here. */
export const soldItemOf = ({ product, packLevel }: Pick<PickedPack, 'product' | 'packLevel'>): SoldItem | null => {
  const level = product.packLevels.find(({ name }) => name === packLevel)
  const unitPrice = priceOf(product, packLevel)
  if (!product.stockItem || !level || unitPrice === undefined) return null
  return {
    stockItemId: product.stockItem.stockItemId,
    productId: product.productId,
    packLevel,
    name: nameAndStrength(product),
    baseUnitsPerPack: level.baseUnits,
    unitPrice,
    medicine: productMedicineAttributes(product),
  }
}

export const lineKey = ({ stockItemId, packLevel }: Pick<SoldItem, 'stockItemId' | 'packLevel'>): string =>
  `${stockItemId}:${packLevel}`

/** A pack that has a line already adds to its quantity. */
export const addBasketLine = (basket: Basket, item: SoldItem, entered: LineEntered, quantity = 1): Basket => {
  const key = lineKey(item)
  return basket.some(line => lineKey(line) === key)
    ? stepLineQuantity(basket, key, quantity)
    : [...basket, { ...item, quantity, entered }]
}

const changeLine = (basket: Basket, key: string, change: (line: BasketItem) => BasketItem): Basket =>
  basket.map(line => (lineKey(line) === key ? change(line) : line)).filter(({ quantity }) => quantity >= 1)

/** A line of less than one pack is gone. */
export const setLineQuantity = (basket: Basket, key: string, quantity: number): Basket =>
  changeLine(basket, key, line => ({ ...line, quantity }))

export const stepLineQuantity = (basket: Basket, key: string, step: number): Basket =>
  changeLine(basket, key, line => ({ ...line, quantity: line.quantity + step }))

export const setLineBatch = (basket: Basket, key: string, batchId: string): Basket =>
  changeLine(basket, key, line => ({ ...line, batchId }))

/** Null puts the line back to its list price. */
export const setLinePriceChange = (basket: Basket, key: string, priceChange: PriceChange | null): Basket =>
  changeLine(basket, key, ({ priceChange: _, ...line }) => (priceChange ? { ...line, priceChange } : line))

/** The lines that are new, or of which there is more. */
export const grownLines = (before: Basket, now: Basket): Basket =>
  now.filter(line => line.quantity > (before.find(one => lineKey(one) === lineKey(line))?.quantity ?? 0))

export const basketLinePrice = ({ priceChange, unitPrice }: BasketItem): number => priceChange?.unitPrice ?? unitPrice

export const basketLineTotal = (line: BasketItem): number => line.quantity * basketLinePrice(line)

export const basketTotal = (basket: Basket): number => basket.reduce((sum, line) => sum + basketLineTotal(line), 0)

/** The stock items of which the basket takes more than is on record. One that was never counted is not among them. */
export const oversoldItems = (basket: Basket, stock: ReadonlyMap<string, SaleStockRecord>): ReadonlySet<string> => {
  const taken = new Map<string, number>()
  for (const { stockItemId, quantity, baseUnitsPerPack } of basket) {
    taken.set(stockItemId, (taken.get(stockItemId) ?? 0) + quantity * baseUnitsPerPack)
  }
  return new Set(
    [...taken].flatMap(([stockItemId, quantity]) => {
      const record = stock.get(stockItemId)
      return record?.counted && quantity > record.sellableQuantity ? [stockItemId] : []
    }),
  )
}
