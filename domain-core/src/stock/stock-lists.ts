/** The lists of the stock screens: every product that the pharmacy could stock, and a stock item's batches. */
import { sql } from 'kysely'
import { isStocked, pageOfProducts } from '../catalogue/every-product.ts'
import { idsOfProduct, mergedHere } from '../catalogue/merges/followed-merges.ts'
import { hiddenTwins } from '../catalogue/merges/waiting-twins.ts'
import { readMatches } from '../catalogue/products.ts'
import type { FindStockItem, ProductView } from '../catalogue/stock-items.ts'
import { readPlacements, type TilePlacement } from '../catalogue/tile-placements.ts'
import { searchWords } from '../catalogue/words.ts'
import { textsOf } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import type { Db } from '../database/tables.ts'
import type { Actor } from '../people/actor.ts'
import {
  type ListPage,
  PRODUCT_FILTERS,
  PRODUCT_SORTS,
  pageSize,
  readChoice,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { readOffset } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type BatchView, pickBatch, readBatches, sellableQuantity } from './batches/batches.ts'
import { isCounted } from './counts/counted-stock-items.ts'
import { readReorderLevels } from './orders/reorder-levels.ts'

export interface ProductsQuestion {
  filter?: (typeof PRODUCT_FILTERS)[number] | null
  sort?: (typeof PRODUCT_SORTS)[number] | null
  text?: string
  limit?: number
  after?: string | null
}

export interface StockItemBatches {
  stockItemId: string
  /** Those with stock, and the picked one even without. */
  batches: BatchView[]
  /** The batch that a sale would take from now. */
  pickedBatchId: string | null
  sellableQuantity: number
  counted: boolean
}

export interface StockListsDeps {
  db: Db
  scope: Scope
  today: () => string
  findStockItem: FindStockItem
  signedIn: (db: Db) => Promise<Actor | null>
}

export const openStockLists = ({ db, scope, today, findStockItem, signedIn }: StockListsDeps) => ({
  queries: {
    stockItemBatches: async (asked: { stockItemId: string }): Promise<StockItemBatches> =>
      asOfOneMoment(db, async db => {
        const { stockItemId, quantity } = await findStockItem(db, asked.stockItemId)
        const all = await readBatches(db, stockItemId, today(), await signedIn(db))
        const picked = pickBatch(all, new Map())
        return {
          stockItemId,
          batches: all.filter(batch => batch.quantity > 0 || batch === picked),
          pickedBatchId: picked?.batchId ?? null,
          sellableQuantity: sellableQuantity(quantity, all),
          counted: await isCounted(db, stockItemId),
        }
      }),

    products: async (question: ProductsQuestion): Promise<ListPage<ProductView>> => {
      const filter = readChoice(PRODUCT_FILTERS, question.filter, 'all', 'filter of Products')
      const sort = readChoice(PRODUCT_SORTS, question.sort, 'name', 'order of Products')
      const words = wordsToFind(searchWords(question.text))
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)
      return asOfOneMoment(db, async db => {
        const placements = await readPlacements(db, scope)
        // A hidden twin is neither stocked nor the pharmacy's own, so these two lists have none.
        const mayHide = filter !== 'stocked' && filter !== 'local'
        const hidden = mayHide ? [...(await hiddenTwins(db, scope)).keys()] : []
        const conditions = await filtered(db, scope, filter, placements)
        const asked = { words, conditions, hidden, sort, offset, limit }
        const { rows: ids, ...page } = await pageOfProducts(db, scope, asked)
        return { ...page, rows: await productViews(db, scope, ids, placements) }
      })
    },
  },
})

type ProductFilter = (typeof PRODUCT_FILTERS)[number]
type Placements = ReadonlyMap<string, TilePlacement>

const filtered = async (db: Db, scope: Scope, filter: ProductFilter, placements: Placements) => {
  if (filter === 'all') return []
  if (filter === 'local') return [sql<boolean>`product.id in (select id from products)`]
  if (filter === 'stocked') return [isStocked(scope)]
  if (filter === 'notStocked') return [sql<boolean>`not ${isStocked(scope)}`]
  const placed = [...placements].filter(([, placement]) => placement === filter)
  const ids = await Promise.all(placed.map(([productId]) => idsOfProduct(db, scope.pharmacyId, productId)))
  return [sql<boolean>`product.id in ${textsOf(db, ids.flat())}`]
}

const productViews = async (
  db: Db,
  scope: Scope,
  ids: readonly string[],
  placements: Placements,
): Promise<ProductView[]> => {
  const products = await readMatches(db, scope, ids)
  const merges = await mergedHere(db, scope.pharmacyId, ids)
  const shown = ids.flatMap(id => products.get(id) ?? [])
  const stocked = shown.flatMap(({ stockItem }) => stockItem?.stockItemId ?? [])
  const levels = await readReorderLevels(db, scope, stocked)
  return shown.map(product => ({
    ...product,
    tile: placements.get(merges.get(product.productId)?.productId ?? product.productId) ?? 'auto',
    reorderLevel: (product.stockItem && levels.get(product.stockItem.stockItemId)) ?? null,
  }))
}
