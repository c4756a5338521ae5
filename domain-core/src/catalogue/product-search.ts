/**
 * The way from a few typed letters to a product. The Master Catalogue and the business's own products are searched
 * together, as this pharmacy sees them after its merges, and what it stocks comes first.
 */
import type { Scope } from '../core.ts'
import { textsIn } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { matchingIds } from '../database/words.ts'
import { pageSize } from '../vocabulary/lists.ts'
import { productByBarcode } from './barcodes.ts'
import { byName, catalogueNames, type Named } from './catalogue-names.ts'
import { mergedHere } from './followed-merges.ts'
import { type ProductMatch, readProducts } from './products.ts'
import { hiddenTwinsAmong } from './waiting-twins.ts'
import { productWordsOf, searchWords } from './words.ts'

export const MAX_SEARCH_RESULTS = 50

/** How many names are looked up at first: most pharmacies stock enough of them to fill the answer. */
const FIRST_LOOKED_UP = 120

interface Found extends Named {
  stockItemId: string | null
}

export interface SearchOptions {
  limit?: unknown
  stockedOnly?: boolean
}

export const searchProducts = (
  db: Db,
  scope: Scope,
  text: unknown,
  { limit: asked, stockedOnly = false }: SearchOptions = {},
): Promise<ProductMatch[]> => {
  const words = [...new Set(searchWords(text))]
  if (words.length === 0) return Promise.resolve([])
  const limit = pageSize(asked, MAX_SEARCH_RESULTS, MAX_SEARCH_RESULTS)
  return asOfOneMoment(db, async db => {
    const candidates = await candidatesFor(db, scope, words)
    const { stocked, others } = await stockedFirst(db, scope, candidates, limit)
    const found = stockedOnly
      ? stocked
      : [...stocked, ...(await withoutHidden(db, scope, others, limit - stocked.length))]
    return matchesOf(db, scope, found)
  })
}

const localsBeginning = prepared((db, p: { business: string; word: string }) =>
  db
    .selectFrom('products')
    .select(['id', 'name', 'strength'])
    .where('id', 'in', matchingIds(db, 'product_words', [p.word]))
    .where('business_id', '=', p.business),
)

const searchLocals = async (db: Db, { businessId }: Scope, words: readonly string[]): Promise<Named[]> => {
  const [longest = '', ...others] = words.toSorted((a, b) => b.length - a.length)
  const found = await localsBeginning(db, { business: businessId, word: longest })
  const locals = found.map(product => ({ ...product, local: true }))
  if (others.length === 0) return locals
  return locals.filter(product => {
    const own = productWordsOf(product)
    return others.every(word => own.some(one => one.startsWith(word)))
  })
}

/** Every product that has the words, by name. */
const candidatesFor = async (db: Db, scope: Scope, words: readonly string[]): Promise<Named[]> => {
  const listed = (await catalogueNames(db)).matching(words)
  const locals = await searchLocals(db, scope, words)
  return locals.length === 0 ? listed : [...listed, ...locals].sort(byName)
}

const stockItemsOf = prepared((db, p: { pharmacy: string; products: string }) =>
  db
    .selectFrom('stock_items')
    .select(['product_id', 'id'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', 'in', textsIn(db, p.products)),
)

/** The first so many that are stocked; where there are fewer, all others too. */
const stockedFirst = async (db: Db, scope: Scope, candidates: readonly Named[], limit: number) => {
  const stocked: Found[] = []
  const others: Named[] = []
  let from = 0
  while (from < candidates.length && stocked.length < limit) {
    const some = candidates.slice(from, from === 0 ? FIRST_LOOKED_UP : undefined)
    from += some.length
    const products = JSON.stringify(some.map(({ id }) => id))
    const rows = await stockItemsOf(db, { pharmacy: scope.pharmacyId, products })
    const items = new Map(rows.map(row => [row.product_id, row.id]))
    const moved = await mergedHere(
      db,
      scope.pharmacyId,
      some.flatMap(({ id, local }) => (local && !items.has(id) ? [id] : [])),
    )
    for (const product of some) {
      const merge = moved.get(product.id)
      const stockItemId = items.get(product.id) ?? merge?.stockItemId
      // What became a product of the catalogue held here is found as that.
      if (merge?.listed) continue
      if (stockItemId === undefined) others.push(product)
      else stocked.push({ ...product, stockItemId })
    }
  }
  return { stocked: stocked.slice(0, limit), others }
}

/** The first so many without the catalogue products for which the pharmacy's own stand. */
const withoutHidden = async (db: Db, scope: Scope, others: readonly Named[], limit: number): Promise<Found[]> => {
  const shown: Found[] = []
  for (let from = 0; from < others.length && shown.length < limit; from += limit) {
    const some = others.slice(from, from + limit)
    const listed = some.flatMap(({ id, local }) => (local ? [] : [id]))
    const hidden = await hiddenTwinsAmong(db, scope, listed)
    for (const product of some) if (!hidden.has(product.id)) shown.push({ ...product, stockItemId: null })
  }
  return shown.slice(0, limit)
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
