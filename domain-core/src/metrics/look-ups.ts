/**
 * For an owner who types a name from afar: finds what a metric can be narrowed to, and the names for its rows. A text that
 * makes no sense finds nothing.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { readGroups } from '../catalogue/product-groups.ts'
import { readProducts } from '../catalogue/products.ts'
import { readStockItemNames } from '../catalogue/stock-item-names.ts'
import { textsOf } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { matchingIds } from '../database/words.ts'
import { byCodeUnits } from '../log/position.ts'
import { readTops } from '../log/reads.ts'
import { salesNumbered } from '../selling/sales/sale-numbers.ts'
import { likePattern } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { Dimension } from './reading.ts'

const RECEIPT_TEXT_MAX = 40
const BEGINNINGS_MAX = 4
const SHORTEST_PREFIX = 3
const MAX_ROW_NAMES = 100
const RESULTS_MAX = 50

const boundedLimit = (limit: unknown): number => {
  const whole = Math.trunc(Number(limit)) || 1
  return Math.min(Math.max(whole, 1), RESULTS_MAX)
}

const textsAmong = (values: unknown): string[] =>
  Array.isArray(values) ? values.filter(value => typeof value === 'string') : []

export interface LookUpsDeps {
  db: Db
  scope: Scope
  countryPack: CountryPack
}

export const openLookUps = ({ db, scope, countryPack }: LookUpsDeps) => {
  const { pharmacyId } = scope
  const stocked = db.selectFrom('stock_items as item').where('item.pharmacy_id', '=', pharmacyId)

  const findSuppliers = async (beginnings: readonly string[], limit: number) => {
    let suppliers = db
      .selectFrom('suppliers')
      .select(['id as supplierId', 'name'])
      .where('home_pharmacy_id', '=', pharmacyId)
    for (const beginning of textsAmong(beginnings).slice(0, BEGINNINGS_MAX)) {
      suppliers = suppliers.where('search', 'like', likePattern('% ', beginning))
    }
    return suppliers.orderBy('sort_name').orderBy('id').limit(boundedLimit(limit)).execute()
  }

  /**
   * The beginnings that were typed must all fit words of the Master Catalogue, or all fit words of the pharmacy's own names.
   */
  const findStockedProducts = async (beginnings: readonly string[], limit: number) => {
    const words = textsAmong(beginnings)
      .slice(0, BEGINNINGS_MAX)
      .filter(({ length }) => length >= SHORTEST_PREFIX)
    if (words.length === 0) return []
    const found = await stocked
      .select('item.product_id as id')
      .where(({ eb, or }) =>
        or([
          eb('item.product_id', 'in', matchingIds(db, 'catalogue_words', words)),
          eb('item.product_id', 'in', matchingIds(db, 'product_words', words)),
        ]),
      )
      .execute()
    const products = await readProducts(
      db,
      scope,
      found.map(({ id }) => id),
    )
    return [...products.values()]
      .sort((a, b) => byCodeUnits(a.name, b.name) || byCodeUnits(a.productId, b.productId))
      .slice(0, boundedLimit(limit))
      .map(({ productId, name, strength }) => ({ productId, name, strength }))
  }

  const rowNames = async (by: Dimension, keys: readonly string[]): Promise<Map<string, string>> => {
    const asked = [...new Set(textsAmong(keys))].slice(0, MAX_ROW_NAMES)
    if (by === 'supplier') {
      const suppliers = db.selectFrom('suppliers').select(['id', 'name']).where('home_pharmacy_id', '=', pharmacyId)
      const named = await suppliers.where('id', 'in', textsOf(db, asked)).execute()
      return new Map(named.map(({ id, name }) => [id, name]))
    }
    if (by === 'productGroup') {
      const groups = await readGroups(db, scope, countryPack)
      return new Map(groups.flatMap(({ groupId, name }) => (asked.includes(groupId) ? [[groupId, name]] : [])))
    }
    if (by !== 'product') return readStockItemNames(db, scope, asked)
    const items = await stocked
      .select(['item.id', 'item.product_id'])
      .where('item.product_id', 'in', textsOf(db, asked))
      .execute()
    const names = await readStockItemNames(
      db,
      scope,
      items.map(({ id }) => id),
    )
    return new Map(items.flatMap(({ id, product_id: product }) => (names.has(id) ? [[product, names.get(id)!]] : [])))
  }

  /** How much there is of a product; null when the pharmacy doesn't stock it. */
  const stockOfProduct = async (productId: string) => {
    const item = await stocked
      .leftJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
      .select('held.quantity')
      .where('item.product_id', 'in', textsOf(db, textsAmong([productId])))
      .executeTakeFirst()
    if (!item) return null
    const product = (await readProducts(db, scope, [productId])).get(productId)
    return {
      productId,
      name: product?.name ?? null,
      strength: product?.strength ?? null,
      form: product?.form ?? null,
      baseUnit: product?.baseUnit ?? null,
      quantity: item.quantity ?? 0,
    }
  }

  /** A number alone finds the receipts of that number on every PC. */
  const findReceiptNumbers = async (typed: string, limit: number): Promise<string[]> => {
    const text = typeof typed === 'string' ? typed.trim() : ''
    if (text === '' || text.length > RECEIPT_TEXT_MAX) return []
    const devices = (await readTops(db)).map(({ deviceId }) => deviceId)
    const sales = /^\d{1,9}$/.test(text)
      ? db
          .selectFrom('sales as sale')
          .where('sale.device_id', 'in', textsOf(db, devices))
          .where('sale.receipt_sequence', '=', Number(text))
      : db.selectFrom('sales as sale').where(salesNumbered(pharmacyId, text))
    const found = await sales
      .select('sale.receipt_number as number')
      .where('sale.pharmacy_id', '=', pharmacyId)
      .orderBy('sale.receipt_number')
      .limit(boundedLimit(limit))
      .execute()
    return found.map(({ number }) => number)
  }

  return { findReceiptNumbers, findSuppliers, rowNames, findStockedProducts, stockOfProduct }
}
