/**
 * A product that the business added itself has a twin once the Master Catalogue lists the same: the same name, strength,
 * form and base unit, or a barcode in common and the same base unit. The pharmacy that stocks it then chooses whether to
 * merge the two. Until it has chosen, the catalogue's product stays out of its lists and its own is found instead.
 *
 * Twins are worked out whenever they are asked for. A search and a scan ask for those of a few products only, which
 * costs the same however many products the business has added.
 */

import type { DialectAdapter } from 'kysely'
import { textsIn } from '../../database/dialect.ts'
import { keptAnswer } from '../../database/noted-changes.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { catalogueNames } from '../master-catalogue/catalogue-names.ts'
import { loadedCopy } from '../master-catalogue/master-catalogue.ts'
import type { ProductRecord } from '../products.ts'
import { comparableText, searchWords } from '../words.ts'

export interface Twin {
  /** The local product's stock item. */
  stockItemId: string
  localProductId: string
  /** The catalogue product. */
  productId: string
  via: 'product' | 'barcode'
}

type Identified = Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'form' | 'baseUnit'>
type StockedLocal = Identified & { stockItemId: string }

const identityOf = ({ name, strength, form, baseUnit }: Identified): string =>
  [name, strength ?? '', form ?? '', baseUnit].map(comparableText).join('\n')

// Cross joins, since SQLite keeps to their order: these begin with the fewest products.

const allStockedLocals = prepared((db, scope: Scope) =>
  db
    .selectFrom('products as local')
    .crossJoin('stock_items as item')
    .select(['local.name', 'local.strength'])
    .where('local.business_id', '=', scope.businessId)
    .whereRef('item.product_id', '=', 'local.id')
    .where('item.pharmacy_id', '=', scope.pharmacyId),
)

const listedWithLink = prepared((db, _: object) =>
  db
    .selectFrom('linked_barcodes as link')
    .innerJoin('catalogue_barcodes as printed', 'printed.gtin', 'link.gtin')
    .select('printed.product_id'),
)

const stockedLocalsWithWord = prepared((db, p: Scope & { words: string }) =>
  db
    .selectFrom('product_words as word')
    .crossJoin('products as local')
    .crossJoin('stock_items as item')
    .select(['item.id as stockItemId', 'local.id as productId'])
    .select(['local.name', 'local.strength', 'local.form', 'local.base_unit as baseUnit'])
    .distinct()
    .where('word.word', 'in', textsIn(db, p.words))
    .whereRef('local.id', '=', 'word.product_id')
    .where('local.business_id', '=', p.businessId)
    .whereRef('item.product_id', '=', 'local.id')
    .where('item.pharmacy_id', '=', p.pharmacyId),
)

const catalogueProducts = prepared((db, p: { ids: string }) =>
  db
    .selectFrom('catalogue_products')
    .select(['id as productId', 'name', 'strength', 'form', 'base_unit as baseUnit'])
    .where('id', 'in', textsIn(db, p.ids)),
)

/** Each barcode that a listed product shares with one of the stocked local products. */
const barcodesOfListed = prepared((db, p: Scope & { ids: string }) =>
  db
    .selectFrom('catalogue_barcodes as printed')
    .crossJoin('linked_barcodes as link')
    .crossJoin('catalogue_products as listed')
    .crossJoin('products as local')
    .crossJoin('stock_items as item')
    .select(['item.id as stockItemId', 'local.id as localProductId', 'listed.id as productId'])
    .select(['local.base_unit as localUnit', 'listed.base_unit as listedUnit'])
    .distinct()
    .where('printed.product_id', 'in', textsIn(db, p.ids))
    .whereRef('link.gtin', '=', 'printed.gtin')
    .whereRef('listed.id', '=', 'printed.product_id')
    .whereRef('local.id', '=', 'link.product_id')
    .where('local.business_id', '=', p.businessId)
    .whereRef('item.product_id', '=', 'local.id')
    .where('item.pharmacy_id', '=', p.pharmacyId),
)

type SharedBarcode = Awaited<ReturnType<typeof barcodesOfListed>>[number]

const twinsBetween = (
  locals: readonly StockedLocal[],
  listed: readonly Identified[],
  barcodes: readonly SharedBarcode[],
): Twin[] => {
  const sameIdentity = Map.groupBy(listed, identityOf)
  const twins = new Map<string, Twin>()
  const add = (twin: Twin) => {
    const pair = `${twin.stockItemId} ${twin.productId}`
    if (!twins.has(pair)) twins.set(pair, twin)
  }
  for (const local of locals) {
    for (const { productId } of sameIdentity.get(identityOf(local)) ?? []) {
      add({ stockItemId: local.stockItemId, localProductId: local.productId, productId, via: 'product' })
    }
  }
  for (const { stockItemId, localProductId, productId, localUnit, listedUnit } of barcodes) {
    if (comparableText(localUnit) !== comparableText(listedUnit)) continue
    add({ stockItemId, localProductId, productId, via: 'barcode' })
  }
  return [...twins.values()]
}

const stockedHere = prepared((db, p: { pharmacy: string; ids: string }) =>
  db
    .selectFrom('stock_items')
    .select('product_id')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', 'in', textsIn(db, p.ids)),
)

const keptApart = prepared((db, p: { pharmacy: string; ids: string }) =>
  db
    .selectFrom('product_merge_declines')
    .select(['local_product_id', 'product_id'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('local_product_id', 'in', textsIn(db, p.ids)),
)

const mergedBefore = prepared((db, p: { pharmacy: string; items: string }) =>
  db
    .selectFrom('product_merges')
    .select('stock_item_id')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('stock_item_id', 'in', textsIn(db, p.items)),
)

/**
 * Leaves out pairs that were kept apart, catalogue products that are stocked already, and stock items that were merged before.
 * If such a merge isn't followed, the stock item is back on its local product, and is never merged anew.
 */
const undecided = async (db: Db, pharmacy: string, twins: readonly Twin[]): Promise<Twin[]> => {
  if (twins.length === 0) return []
  const listed = JSON.stringify(twins.map(({ productId }) => productId))
  const locals = JSON.stringify(twins.map(({ localProductId }) => localProductId))
  const stocked = new Set((await stockedHere(db, { pharmacy, ids: listed })).map(row => row.product_id))
  const apart = new Set(
    (await keptApart(db, { pharmacy, ids: locals })).map(row => `${row.local_product_id} ${row.product_id}`),
  )
  const items = JSON.stringify(twins.map(({ stockItemId }) => stockItemId))
  const merged = new Set((await mergedBefore(db, { pharmacy, items })).map(row => row.stock_item_id))
  return twins
    .filter(twin => !stocked.has(twin.productId) && !merged.has(twin.stockItemId))
    .filter(twin => !apart.has(`${twin.localProductId} ${twin.productId}`))
    .sort((a, b) => byCodeUnits(a.stockItemId, b.stockItemId) || byCodeUnits(a.productId, b.productId))
}

/** The twins of these catalogue products that wait for a choice here. */
export const waitingTwinsOf = async (db: Db, scope: Scope, productIds: readonly string[]): Promise<Twin[]> => {
  const ids = JSON.stringify(productIds)
  const listed = await catalogueProducts(db, { ids })
  if (listed.length === 0) return []
  const words = new Set(listed.map(({ name }) => searchWords(name)[0] ?? ''))
  const locals = await stockedLocalsWithWord(db, { ...scope, words: JSON.stringify([...words]) })
  const barcodes = await barcodesOfListed(db, { ...scope, ids })
  return undecided(db, scope.pharmacyId, twinsBetween(locals, listed, barcodes))
}

const allWaitingTwins = async (db: Db, scope: Scope): Promise<readonly Twin[]> => {
  const names = await catalogueNames(db)
  const sameName = (await allStockedLocals(db, scope)).flatMap(local => names.named(local))
  const sameBarcode = (await listedWithLink(db, {})).map(row => row.product_id)
  return waitingTwinsOf(db, scope, [...new Set([...sameName, ...sameBarcode])])
}

type KeptTwins = ReturnType<typeof keptAnswer<readonly Twin[]>>

/** By pharmacy. */
const kept = new WeakMap<DialectAdapter, Map<string, KeptTwins>>()

const keptFor = (db: Db, { pharmacyId }: Scope): KeptTwins => {
  const { adapter } = db.getExecutor()
  const pharmacies = kept.get(adapter) ?? new Map<string, KeptTwins>()
  const twins = pharmacies.get(pharmacyId) ?? keptAnswer()
  kept.set(adapter, pharmacies.set(pharmacyId, twins))
  return twins
}

/**
 * Every twin that waits for a choice here. The answer is kept until something changes, since lists and badges ask often. A
 * transaction that writes asks `waitingTwinsOf` instead.
 */
export const waitingTwins = async (db: Db, scope: Scope): Promise<readonly Twin[]> => {
  const tables = ['stock_items', 'products', 'linked_barcodes', 'product_merges', 'product_merge_declines'] as const
  return keptFor(db, scope)(db, { tables, copy: await loadedCopy(db) }, () => allWaitingTwins(db, scope))
}

const localByListed = (twins: readonly Twin[]): Map<string, string> => {
  const hidden = new Map<string, string>()
  for (const { productId, localProductId } of twins) {
    const held = hidden.get(productId)
    if (held === undefined || localProductId < held) hidden.set(productId, localProductId)
  }
  return hidden
}

/** Each catalogue product that stays out of this pharmacy's lists, with the local product that stands for it. */
export const hiddenTwins = async (db: Db, scope: Scope): Promise<Map<string, string>> =>
  localByListed(await waitingTwins(db, scope))

export const hiddenTwinsAmong = async (
  db: Db,
  scope: Scope,
  productIds: readonly string[],
): Promise<Map<string, string>> => localByListed(await waitingTwinsOf(db, scope, productIds))
