/**
 * The business's own products, and what its pharmacies know about any product beyond the Master Catalogue.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'
import { wordTable } from '../database/words.ts'
import { productColumns } from './product-columns.ts'

/** Products that the Master Catalogue lacks. The first addition of an id stands. */
export const products = table('products', { ...productColumns, business_id: text }, ['id'])

export const productWords = wordTable('product_words')

/** Regulatory attributes set by hand go before the product's own, whichever list it comes from. */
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
    /** When the cloud collected it: the earliest instant heard. */
    collected_at: orNull(bigint),
    /** What the pharmacy read on the pack. */
    base_units: orNull(integer),
  },
  ['position'],
  {
    indexes: [index('linked_barcodes_gtin', ['gtin', 'position']), index('linked_barcodes_product', ['product_id'])],
  },
)

export const addedPackLevels = table(
  'added_pack_levels',
  { position: text, product_id: text, name: text, base_units: bigint, pharmacy_id: text },
  ['position'],
  { indexes: [index('added_pack_levels_product', ['product_id', 'position'])] },
)

/** A suggestion changes nothing about how the product is sold. */
export const suggestedClasses = table('suggested_classes', { position: text, product_id: text, medicine_class: text }, [
  'position',
])
