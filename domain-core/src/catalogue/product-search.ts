/**
 * Finds products by a few typed letters. The Master Catalogue and the business's own products are searched together, as this
 * pharmacy sees them after its merges, and what it stocks comes first.
 */

import { textsIn } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { matchingIds } from '../database/words.ts'
import { pageSize, wordsToFind } from '../vocabulary/lists.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { productByBarcode } from './barcodes.ts'
import { byName, catalogueNames, type Named } from './master-catalogue/catalogue-names.ts'
import { mergedHere } from './merges/followed-merges.ts'
import { hiddenTwinsAmong } from './merges/waiting-twins.ts'
import { type ProductMatch, readProducts } from './products.ts'
import { calledAs, hasWords, namesFirst, searchWords } from './words.ts'

const MAX_SEARCH_RESULTS = 50

/** How many names are looked up at first: most pharmacies stock enough of them to fill the answer. */
const FIRST_LOOKED_UP = 120
/**
 * If hardly any of the names so far are stocked, and more than these are left, the pharmacy has little stock: then all of it is
 * read at once.
 */
const MANY = 1000

interface Found extends Named {
  stockItemId: string | null
}

export interface SearchOptions {
  limit?: unknown
  stockedOnly?: boolean
}

/** Sorts the products whose names are most like what was typed first, and then by name. */
const asTyped = <P extends Named>(products: readonly P[], words: readonly string[]): P[] =>
  products
    .map(product => ({ product, as: calledAs(product, words) }))
    .sort((a, b) => b.as - a.as || byName(a.product, b.product))
    .map(({ product }) => product)

const stockedBefore = (a: Found, b: Found): number => Number(a.stockItemId === null) - Number(b.stockItemId === null)

export const searchProducts = (
  db: Db,
  scope: Scope,
  text: unknown,
  { limit: asked, stockedOnly = false }: SearchOptions = {},
): Promise<ProductMatch[]> => {
  const words = namesFirst(wordsToFind(searchWords(text)))
  if (words.length === 0) return Promise.resolve([])
  const limit = pageSize(asked, MAX_SEARCH_RESULTS, MAX_SEARCH_RESULTS)
  return asOfOneMoment(db, async db => {
    const listed = await stockedFirst(db, scope, (await catalogueNames(db)).matching(words), limit)
    const locals = await stockedFirst(db, scope, await searchLocals(db, scope, words), limit)
    const found = [...listed.stocked, ...locals.stocked, ...(await asMerged(db, scope, locals.others))]
    if (!stockedOnly) found.push(...(await withoutHidden(db, scope, listed.others, limit - listed.stocked.length)))
    const shown = stockedOnly ? found.filter(({ stockItemId }) => stockItemId !== null) : found
    return matchesOf(db, scope, asTyped(shown, words).sort(stockedBefore).slice(0, limit))
  })
}

const localsBeginning = prepared((db, p: { business: string; word: string }) =>
  db
    .selectFrom('products')
    .select(['id', 'name', 'strength'])
    .where('id', 'in', matchingIds(db, 'product_words', [p.word]))
    .where('business_id', '=', p.business),
)

/** The business's own products that have the words, as they were typed. */
const searchLocals = async (db: Db, { businessId }: Scope, words: readonly string[]): Promise<Named[]> => {
  const [longest = '', ...others] = words.toSorted((a, b) => b.length - a.length)
  const found = await localsBeginning(db, { business: businessId, word: longest })
  return asTyped(
    found.filter(product => hasWords(product, others)),
    words,
  )
}

const stockItemsOf = prepared((db, p: { pharmacy: string; products: string }) =>
  db
    .selectFrom('stock_items')
    .select(['product_id', 'id'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', 'in', textsIn(db, p.products)),
)

const allStockItems = prepared((db, p: { pharmacy: string }) =>
  db.selectFrom('stock_items').select(['product_id', 'id']).where('pharmacy_id', '=', p.pharmacy),
)

/** Answers the first `limit` stocked products, and the others that were looked at: all of them if fewer are stocked. */
const stockedFirst = async (db: Db, { pharmacyId: pharmacy }: Scope, named: readonly Named[], limit: number) => {
  const stocked: Found[] = []
  const others: Found[] = []
  for (let from = 0, to = FIRST_LOOKED_UP; from < named.length && stocked.length < limit; from = to, to *= 4) {
    const stocksLittle = named.length - from > MANY && stocked.length < from / 20
    if (stocksLittle) to = named.length
    const some = named.slice(from, to)
    const rows = stocksLittle
      ? await allStockItems(db, { pharmacy })
      : await stockItemsOf(db, { pharmacy, products: JSON.stringify(some.map(({ id }) => id)) })
    const items = new Map(rows.map(row => [row.product_id, row.id]))
    for (const product of some) {
      const stockItemId = items.get(product.id) ?? null
      const list = stockItemId === null ? others : stocked
      list.push({ ...product, stockItemId })
    }
  }
  return { stocked: stocked.slice(0, limit), others }
}

/**
 * A local product that was merged is found as the catalogue product that it became. Where the catalogue held here does
 * not list that one, yet or any more, the local product is found with the stock item that moved.
 */
const asMerged = async (db: Db, { pharmacyId }: Scope, locals: readonly Found[]): Promise<Found[]> => {
  const ids = locals.map(({ id }) => id)
  const merges = await mergedHere(db, pharmacyId, ids)
  return locals
    .filter(({ id }) => !merges.get(id)?.listed)
    .map(local => ({ ...local, stockItemId: merges.get(local.id)?.stockItemId ?? null }))
}

/**
 * The first of the products, at least `limit` if there are so many. Without the catalogue products in whose place the
 * pharmacy's own are shown.
 */
const withoutHidden = async (db: Db, scope: Scope, others: readonly Found[], limit: number): Promise<Found[]> => {
  const shown: Found[] = []
  for (let from = 0; from < others.length && shown.length < limit; from += limit) {
    const some = others.slice(from, from + limit)
    const ids = some.map(({ id }) => id)
    const hidden = await hiddenTwinsAmong(db, scope, ids)
    shown.push(...some.filter(({ id }) => !hidden.has(id)))
  }
  return shown
}

const pricesOf = prepared((db, p: { ids: string }) =>
  db.selectFrom('stock_items').select(['id', 'prices']).where('id', 'in', textsIn(db, p.ids)),
)

const matchesOf = async (db: Db, scope: Scope, found: readonly Found[]): Promise<ProductMatch[]> => {
  const products = await readProducts(
    db,
    scope,
    found.map(({ id }) => id),
  )
  const items = await pricesOf(db, { ids: JSON.stringify(found.map(({ stockItemId }) => stockItemId)) })
  const prices = new Map(items.map(item => [item.id, item.prices]))
  return found.flatMap(({ id, stockItemId }) => {
    const product = products.get(id)
    if (!product) return []
    const standing = stockItemId === null ? undefined : prices.get(stockItemId)
    const stockItem = stockItemId && standing ? { stockItemId, prices: JSON.parse(standing) } : null
    return [{ ...product, stockItem }]
  })
}

export const openProductSearch = ({ db, scope }: { db: Db; scope: Scope }) => ({
  queries: {
    searchProducts: ({ text, limit }: { text: string; limit?: number }) => searchProducts(db, scope, text, { limit }),
    productByBarcode: ({ gtin }: { gtin: string }) => productByBarcode(db, scope, gtin),
  },
})
