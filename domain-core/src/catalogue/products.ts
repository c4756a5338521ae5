/**
 * A product is something that a pharmacy can stock and sell. It comes from the Master Catalogue, or a business added it
 * for itself: then every pharmacy of that business sees it. Everyone reads products here, as this pharmacy sees them:
 * with the regulatory attributes that were set later on a local product, and with the pack levels that are sold here.
 */

import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import { bigint, type Columns, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { wordTable } from '../database/words.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type PackLevel, withAddedLevels } from './pack-levels/pack-levels.ts'

/** The columns that all products have, from the Master Catalogue or the pharmacy's own. */
export const productColumns = {
  id: text,
  name: text,
  strength: orNull(text),
  form: orNull(text),
  base_unit: text,
  /** JSON list of `{name, baseUnits}`, in its given order. */
  pack_levels: text,
  medicine_class: orNull(text),
  controlled: integer,
  precursor: integer,
  tax_category: orNull(text),
  /** Null is the country pack's usual kind. */
  kind: orNull(text),
} satisfies Columns

/** Lists of products are read in this order: their names without regard to capitals, then all that tells them apart. */
export const byNameIndex = (name: string) =>
  index(name, ['(lower("name"))', 'name', `(coalesce("strength", ''))`, 'id'])

/** Products that the Master Catalogue lacks. */
export const products = table('products', { ...productColumns, business_id: text }, ['id'], {
  indexes: [byNameIndex('products_name')],
})

export const productWords = wordTable('product_words')

/** Regulatory attributes of local products that were set by hand. They go before those with which the product was added. */
export const productSettings = table('product_settings', { product_id: text, field: text, value: text, set_at: text }, [
  'product_id',
  'field',
])

export const linkedBarcodes = table(
  'linked_barcodes',
  {
    position: text,
    gtin: text,
    product_id: text,
    pack_level: text,
    /** The position of the link that this one puts right. */
    supersedes: orNull(text),
    /** When the cloud collected the link: the earliest time known. */
    collected_at: orNull(bigint),
    /** How many units the pharmacy read on the pack. */
    base_units: orNull(integer),
  },
  ['position'],
  {
    indexes: [index('linked_barcodes_gtin', ['gtin', 'position']), index('linked_barcodes_product', ['product_id'])],
  },
)

export const addedPackLevels = table(
  'added_pack_levels',
  {
    position: text,
    product_id: text,
    name: text,
    /** The name in standard spelling. */
    level_word: text,
    base_units: bigint,
    pharmacy_id: text,
  },
  ['position'],
  { indexes: [index('added_pack_levels_product', ['product_id', 'level_word', 'position'])] },
)

/** A suggestion changes nothing about how the product is sold. */
export const suggestedClasses = table('suggested_classes', { position: text, product_id: text, medicine_class: text }, [
  'position',
])

/** Rules and taxes read these; each may be set on its own. */
export interface RegulatoryAttributes {
  medicineClass: string | null
  controlled: boolean
  precursor: boolean
  taxCategory: string | null
}

/** What is true of a product in every pharmacy. */
export interface ProductFacts extends RegulatoryAttributes {
  name: string
  strength: string | null
  form: string | null
  /** The unit that quantities count. */
  baseUnit: string
  /** Null is the country pack's usual kind. */
  kind: string | null
}

export interface ProductRecord extends ProductFacts {
  productId: string
  source: 'catalogue' | 'local'
  packLevels: PackLevel[]
}

/** The price of a pack, for each pack that has one. */
export interface LevelPrice {
  packLevel: string
  price: number
}

export interface StockItemHere {
  stockItemId: string
  prices: LevelPrice[]
}

/** A product with this pharmacy's stock item of it. */
export interface ProductMatch extends ProductRecord {
  stockItem: StockItemHere | null
}

export type ProductRow = Omit<Row<typeof products>, 'business_id'>

/** With the row's own pack levels. `withAddedLevels` gives those that this pharmacy sells. */
export const toProductRecord = (row: ProductRow, source: ProductRecord['source']): ProductRecord => ({
  productId: row.id,
  source,
  name: row.name,
  strength: row.strength,
  form: row.form,
  baseUnit: row.base_unit,
  packLevels: JSON.parse(row.pack_levels),
  medicineClass: row.medicine_class,
  controlled: Boolean(row.controlled),
  precursor: Boolean(row.precursor),
  taxCategory: row.tax_category,
  kind: row.kind,
})

export const toProductRow = (productId: string, facts: ProductFacts, packLevels: readonly PackLevel[]): ProductRow => ({
  id: productId,
  name: facts.name,
  strength: facts.strength,
  form: facts.form,
  base_unit: facts.baseUnit,
  pack_levels: JSON.stringify(packLevels.map(({ name, baseUnits }) => ({ name, baseUnits }))),
  medicine_class: facts.medicineClass,
  controlled: Number(facts.controlled),
  precursor: Number(facts.precursor),
  tax_category: facts.taxCategory,
  kind: facts.kind,
})

const catalogueRows = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('catalogue_products').selectAll().where('id', 'in', ids),
)

const localRows = preparedForTexts((db, p: { business: string }, ids) =>
  db.selectFrom('products').selectAll().where('id', 'in', ids).where('business_id', '=', p.business),
)

/** Local products under the ids of the catalogue products that they were merged onto, which this PC's catalogue may lack. */
const mergedRows = preparedForTexts((db, p: { pharmacy: string; business: string }, ids) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('products', 'products.id', 'merge.local_product_id')
    .selectAll('products')
    .select('merge.product_id as merged_onto')
    .where('merge.pharmacy_id', '=', p.pharmacy)
    .where('merge.product_id', 'in', ids)
    .where('products.business_id', '=', p.business)
    .orderBy('merge.position'),
)

const settingsOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('product_settings').select(['product_id', 'field', 'value']).where('product_id', 'in', ids),
)

/** Local products with their regulatory attributes as they were set last. */
const withSettings = async <R extends ProductRow>(db: Db, rows: readonly R[]): Promise<R[]> => {
  if (rows.length === 0) return []
  const ids = rows.map(({ id }) => id)
  const settings = Map.groupBy(await settingsOf(db, {}, ids), ({ product_id }) => product_id)
  return rows.map(row => {
    const set = { ...row }
    for (const { field, value } of settings.get(row.id) ?? []) {
      const attribute = JSON.parse(value)
      if (field === 'medicineClass') set.medicine_class = attribute
      else if (field === 'taxCategory') set.tax_category = attribute
      else if (field === 'controlled') set.controlled = Number(Boolean(attribute))
      else if (field === 'precursor') set.precursor = Number(Boolean(attribute))
    }
    return set
  })
}

/** The products of those ids that this pharmacy can see. An id that names none is left out. */
export const readProducts = async (
  db: Db,
  scope: Scope,
  productIds: readonly unknown[],
): Promise<Map<string, ProductRecord>> => {
  const asked = new Set(productIds.filter(id => typeof id === 'string'))
  const found: ProductRecord[] = []
  const take = (id: string, record: ProductRecord) => {
    if (asked.delete(id)) found.push({ ...record, productId: id })
  }

  if (asked.size > 0) {
    for (const row of await catalogueRows(db, {}, [...asked])) take(row.id, toProductRecord(row, 'catalogue'))
  }
  if (asked.size > 0) {
    const rows = await localRows(db, { business: scope.businessId }, [...asked])
    for (const row of await withSettings(db, rows)) take(row.id, toProductRecord(row, 'local'))
  }
  if (asked.size > 0) {
    const rows = await mergedRows(db, { pharmacy: scope.pharmacyId, business: scope.businessId }, [...asked])
    for (const row of await withSettings(db, rows)) take(row.merged_onto, toProductRecord(row, 'local'))
  }
  const seen = await withAddedLevels(db, scope.pharmacyId, found)
  return new Map(seen.map(product => [product.productId, product]))
}

export const findProduct = async (db: Db, scope: Scope, productId: unknown): Promise<ProductRecord | undefined> =>
  (await readProducts(db, scope, [productId])).values().next().value

const catalogueLevels = prepared((db, p: { id: string }) =>
  db.selectFrom('catalogue_products').select('pack_levels').where('id', '=', p.id),
)

/** The pack levels that the Master Catalogue itself gives the product; null when it does not list it. */
export const catalogueLevelsOf = async (db: Db, productId: string): Promise<PackLevel[] | null> => {
  const row = await catalogueLevels.first(db, { id: productId })
  return row ? JSON.parse(row.pack_levels) : null
}

/**
 * The stock item that a merge moved from the product for which it was stocked. The index `stock_items_moved` holds only such
 * ones.
 */
export const movedFrom = (db: Db, p: { pharmacy: string; product: string }) =>
  db
    .selectFrom('stock_items')
    .where('stock_items.pharmacy_id', '=', p.pharmacy)
    .where('stock_items.stocked_for', '=', p.product)
    .whereRef('stock_items.product_id', '!=', 'stock_items.stocked_for')

/**
 * The stock items of products. A local product keeps its stock item while this PC's catalogue doesn't list the product that it
 * was merged onto.
 */
const stockItemsOf = preparedForTexts((db, p: { pharmacy: string }, products) =>
  db
    .selectFrom('stock_items')
    .select(['id', 'prices', 'product_id as product'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', 'in', products)
    .unionAll(
      db
        .selectFrom('stock_items as moved')
        .leftJoin('catalogue_products as listed', 'listed.id', 'moved.product_id')
        .select(['moved.id', 'moved.prices', 'moved.stocked_for as product'])
        .where('moved.pharmacy_id', '=', p.pharmacy)
        .where('moved.stocked_for', 'in', products)
        .whereRef('moved.product_id', '!=', 'moved.stocked_for')
        .where('listed.id', 'is', null),
    ),
)

const toStockItemHere = ({ id, prices }: { id: string; prices: string }): StockItemHere => ({
  stockItemId: id,
  prices: JSON.parse(prices),
})

export const stockItemFor = async (db: Db, scope: Scope, productId: string): Promise<StockItemHere | null> => {
  const [row] = await stockItemsOf(db, { pharmacy: scope.pharmacyId }, [productId])
  return row ? toStockItemHere(row) : null
}

/** The products of those ids that this pharmacy can see, with its stock items of them. */
export const readMatches = async (
  db: Db,
  scope: Scope,
  productIds: readonly string[],
): Promise<Map<string, ProductMatch>> => {
  if (productIds.length === 0) return new Map()
  const products = await readProducts(db, scope, productIds)
  const rows = await stockItemsOf(db, { pharmacy: scope.pharmacyId }, productIds)
  const items = new Map(rows.map(row => [row.product, toStockItemHere(row)]))
  return new Map([...products].map(([id, product]) => [id, { ...product, stockItem: items.get(id) ?? null }]))
}
