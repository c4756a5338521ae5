/**
 * A stock item is a product as one pharmacy stocks it: at its own prices, in the packs that it keeps.
 *
 * Its id is made from the pharmacy's and the product's. PCs that are apart and both stock a product so hold one stock
 * item, with the stock of both.
 */

import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { type Columns, index, integer, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { asAdded } from '../log/position.ts'
import type { Add } from '../log/write-entries.ts'
import type { Actor, WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, type Is, isText, listOf, maybe } from '../projections/payload-fields.ts'
import { reorderLevelOf } from '../stock/orders/reorder-levels.ts'
import { moveStock } from '../stock/stock-movements.ts'
import { isWholeNumber } from '../vocabulary/checks.ts'
import { type Hasher, idMadeOf, isMadeId } from '../vocabulary/made-id.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type ListedProduct, listedProduct, takeUpListed } from './master-catalogue/listed-products.ts'
import { mergedHere, moveBack, settleMergesOnto } from './merges/followed-merges.ts'
import { followMergeOf } from './merges/product-merges.ts'
import { keepLevels, readLevels } from './pack-levels/kept-levels.ts'
import { type PackLevel, packLevelNamed } from './pack-levels/pack-levels.ts'
import { applyBasePrices, type BasePrices } from './prices/prices.ts'
import { validatePrices } from './product-checks.ts'
import { searchProducts } from './product-search.ts'
import {
  findProduct,
  type LevelPrice,
  movedFrom,
  type ProductMatch,
  type ProductRecord,
  type StockItemHere,
  stockItemFor,
} from './products.ts'
import { placementOf, type TilePlacement } from './tile-placements.ts'

/** A pharmacy stocks a product once. */
export const stockItems = table(
  'stock_items',
  {
    id: text,
    pharmacy_id: text,
    /** The product now: a merge changes it. */
    product_id: text,
    stocked_for: text,
    /** JSON list of `{packLevel, price}`: those given at the start in their order, then those priced later. */
    prices: text,
  },
  ['id'],
  {
    unique: [index('stock_items_pharmacy_product', ['pharmacy_id', 'product_id'])],
    indexes: [index('stock_items_moved', ['pharmacy_id', 'stocked_for'], 'product_id <> stocked_for')],
  },
)

/** Every pharmacy that ever stocked anything. */
export const stockItemPharmacies = table('stock_item_pharmacies', { pharmacy_id: text }, ['pharmacy_id'])

const levelColumns = {
  pharmacy_id: text,
  stock_item_id: text,
  name: text,
  base_units: integer,
  /** Its place in the list. */
  idx: integer,
  /** JSON `{name, baseUnits}` as kept. */
  token: text,
  /** The same in standard spelling, unless two levels would then share a name. */
  standard_token: text,
  position: text,
} satisfies Columns

/** The pack levels that go before the product's own. A later list by position replaces the whole earlier one. */
export const stockItemLevels = table('stock_item_levels', levelColumns, ['pharmacy_id', 'stock_item_id', 'name'])

/** Pack levels that a catalogue product has here only because the pharmacy priced them with a size. */
export const stockItemPricedLevels = table('stock_item_priced_levels', levelColumns, [
  'pharmacy_id',
  'stock_item_id',
  'name',
])

export interface StockItemAdded extends BasePrices {
  productId: string
  /** The packs in the Master Catalogue when the product was stocked. */
  levels?: PackLevel[]
  listed?: ListedProduct
}

const isPrice: Is<number> = value => isWholeNumber(value, 0)

/** A stock item with all that a sale or a count asks of it. */
export interface StockItem {
  stockItemId: string
  prices: LevelPrice[]
  /** As this pharmacy reads them. */
  packLevels: PackLevel[]
  /** In base units. */
  quantity: number
  product: ProductRecord
}

export type FindStockItem = (db: Db, stockItemId: unknown) => Promise<StockItem>

/** Stocks a product in the caller's transaction, and answers the stock item's id. */
export type StockProduct = (
  trx: Transaction,
  add: Add,
  actor: Actor,
  wanted: { productId: string; prices: LevelPrice[]; atSale: boolean },
) => Promise<string>

export interface ProductView extends ProductMatch {
  tile: TilePlacement
  /** In base units. */
  reorderLevel: number | null
}

export type StockItemMatch = StockItemHere &
  Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'form' | 'baseUnit' | 'packLevels'>

export interface StockItemsDeps {
  db: Db
  scope: Scope
  hasher: Hasher
  writeAs: WriteAs
}

export const openStockItems = ({ db, scope, hasher, writeAs }: StockItemsDeps) => {
  const { pharmacyId } = scope

  const findStockItem: FindStockItem = async (db, stockItemId) => {
    const item = await itemHere(db, pharmacyId, stockItemId)
    const product = await findProduct(db, scope, item.product_id)
    if (!product) return noSuchItem(stockItemId)
    const { packLevels } = product
    return { stockItemId: item.id, prices: JSON.parse(item.prices), packLevels, quantity: item.quantity ?? 0, product }
  }

  const stockProduct: StockProduct = async (trx, add, { staff }, { productId, prices, atSale }) => {
    const product = await findProduct(trx, scope, productId)
    if (!product) return refuse('unknownProduct', `No Product ${productId}.`)
    if ((await stockItemFor(trx, scope, productId)) || (await mergedHere(trx, pharmacyId, [productId])).size > 0) {
      refuse('stockItemAlreadyExists', 'This Pharmacy already has a Stock Item for that Product.')
    }
    const stockItemId = stockItemIdOf(hasher, pharmacyId, productId)
    const listed = await listedProduct(trx, productId)
    // Without the catalogue's packs in whose place this pharmacy sells a pack of its own, which may have been priced just now.
    const levels = listed?.packLevels.filter(
      ({ name, baseUnits }) => packLevelNamed(product.packLevels, name)?.baseUnits === baseUnits,
    )
    await add('stockItemAdded', {
      stockItemId,
      productId,
      prices: validatePrices(prices, product.packLevels),
      by: staff.staffMemberId,
      ...(atSale && { atSale }),
      ...(listed && levels && { levels, listed }),
    })
    return stockItemId
  }

  return {
    findStockItem,
    stockProduct,
    commands: {
      /** Prices set by somebody who may not edit stock items wait for review. */
      addStockItem: async (item: { productId: string; prices: LevelPrice[]; atSale?: boolean }) => {
        const stockItemId = await writeAs('sell', async (trx, add, actor) => {
          const atSale = item.atSale === true || !actor.permissions.has('editStockItems')
          return stockProduct(trx, add, actor, { productId: item.productId, prices: item.prices, atSale })
        })
        return { stockItemId }
      },
    },
    queries: {
      /**
       * One product, with all that this pharmacy has set for it. With a stock item it is the product that this one is of now,
       * which a merge may have changed.
       */
      product: async (asked: { productId?: string; stockItemId?: string }): Promise<ProductView> =>
        asOfOneMoment(db, async db => {
          const product = asked.stockItemId
            ? (await findStockItem(db, asked.stockItemId)).product
            : await findProduct(db, scope, asked.productId)
          if (!product) return refuse('unknownProduct', `No Product ${asked.productId}.`)
          const stockItem = await stockItemFor(db, scope, product.productId)
          const tile = await placementOf(db, scope, product.productId)
          const reorderLevel = stockItem && (await reorderLevelOf(db, scope, stockItem.stockItemId))
          return { ...product, stockItem, tile, reorderLevel }
        }),

      /** Finds stock items by a few letters. */
      searchStockItems: async ({ text }: { text: string }): Promise<StockItemMatch[]> => {
        const found = await searchProducts(db, scope, text, { stockedOnly: true })
        return found.flatMap(({ productId, name, strength, form, baseUnit, packLevels, stockItem }) =>
          stockItem ? [{ ...stockItem, productId, name, strength, form, baseUnit, packLevels }] : [],
        )
      },

      stockItemQuantity: async ({ stockItemId }: { stockItemId: string }): Promise<number> =>
        (await itemHere(db, pharmacyId, stockItemId)).quantity ?? 0,
    },
  }
}

/** Made of the two ids, so that PCs apart give the stock item the same id. */
const stockItemIdOf = (hasher: Hasher, pharmacyId: string, productId: string): string =>
  idMadeOf(hasher, `stock-item|${pharmacyId}|${productId}`)

const noSuchItem = (stockItemId: unknown): never => refuse('unknownStockItem', `No Stock Item ${stockItemId}.`)

const itemWithQuantity = prepared((db, p: { id: string; pharmacy: string }) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
    .select(['item.id', 'item.product_id', 'item.prices', 'held.quantity'])
    .where('item.id', '=', p.id)
    .where('item.pharmacy_id', '=', p.pharmacy),
)

const itemHere = async (db: Db, pharmacy: string, id: unknown) =>
  (typeof id === 'string' && (await itemWithQuantity.first(db, { id, pharmacy }))) || noSuchItem(id)

/** The stock item that was stocked for the product, if it has that id or was merged onto another product since. */
const itemStockedFor = prepared((db, p: { id: string; pharmacy: string; product: string }) =>
  db
    .selectFrom('stock_items')
    .select('id')
    .where('id', '=', p.id)
    .where('stocked_for', '=', p.product)
    .unionAll(movedFrom(db, p).select('id')),
)

const addItem = prepared((db, row: Row<typeof stockItems>) => db.insertInto('stock_items').values(row))

const addPharmacy = prepared((db, row: { pharmacy_id: string }) =>
  db
    .insertInto('stock_item_pharmacies')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

export const stockItemEntries = {
  stockItemAdded: entryType<StockItemAdded>({
    version: 2,
    carries: fields<Pick<StockItemAdded, 'stockItemId' | 'productId' | 'prices' | 'by'>>({
      stockItemId: isText,
      productId: isText,
      prices: listOf(fields<LevelPrice>({ packLevel: isText, price: isPrice })),
      by: maybe(isText),
    }),
    needs: null,
    activity: ({ by, productId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: productId }),
    apply: async (trx, entry, position, hasher) => {
      const { payload, pharmacyId } = entry
      const { stockItemId, productId } = payload
      // Only a broken PC gives a product the id of another product's stock item, which would then be sold as this product.
      if (isMadeId(stockItemId) && stockItemId !== stockItemIdOf(hasher, pharmacyId, productId)) {
        throw new Error(`${stockItemId} isn't the Stock Item of ${productId}.`)
      }
      const levels = readLevels(payload.levels)
      await takeUpListed(trx, productId, payload.listed)
      // If another PC has stocked the product too, the stock item is there already. One id for two products, or two for one,
      // fails at `addItem`: only a broken PC makes them.
      const held = await itemStockedFor.first(trx, { id: stockItemId, pharmacy: pharmacyId, product: productId })
      if (held?.id !== stockItemId) {
        await settleMergesOnto(trx, pharmacyId, productId, { stocking: true })
        // A stock item with another id, which a merge had moved, goes back to the product. So adding this one fails.
        if (held) await moveBack(trx, { item: held.id })
        const item = { id: stockItemId, pharmacy_id: pharmacyId, product_id: productId, stocked_for: productId }
        await addItem(trx, { ...item, prices: '[]' })
        await addPharmacy(trx, { pharmacy_id: pharmacyId })
      }
      await moveStock(trx, { stockItemId, baseUnits: 0 })
      if (levels) await keepLevels(trx, { pharmacyId, stockItemId }, levels, asAdded(position))
      await applyBasePrices(trx, entry, position)
      await followMergeOf(trx, pharmacyId, stockItemId)
    },
  }),
}
