/**
 * The Master Catalogue is the country's shared list of products, of which every PC holds one copy. A copy is replaced
 * whole and never changed here; what a pharmacy adds to its products stands elsewhere.
 */
import { bigint, integer, table, text } from '../database/table.ts'
import { wordTable } from '../database/words.ts'
import { productColumns } from './product-columns.ts'

export const catalogueProducts = table('catalogue_products', productColumns, ['id'])

/** One product and pack level for each barcode, by its 14 digits. */
export const catalogueBarcodes = table('catalogue_barcodes', { gtin: text, product_id: text, pack_level: text }, [
  'gtin',
])

export const catalogueWords = wordTable('catalogue_words')

/** The product group that a product starts in, by the key that the country pack gives it. */
export const catalogueStarterGroups = table('catalogue_starter_groups', { product_id: text, group_key: text }, [
  'group_key',
  'product_id',
])

/** A newer copy as it arrives, part by part. Kept for the copy being fetched and the one loaded, to pass on. */
export const catalogueParts = table('catalogue_parts', { serial: bigint, idx: integer, text }, ['serial', 'idx'])
