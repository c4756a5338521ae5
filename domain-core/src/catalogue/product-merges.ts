/**
 * A product that a pharmacy added itself is merged onto its twin once the Master Catalogue lists it.
 */
import { index, table, text } from '../database/table.ts'

/** The earliest merge of a stock item by position stands. */
export const productMerges = table(
  'product_merges',
  {
    pharmacy_id: text,
    stock_item_id: text,
    local_product_id: text,
    /** The catalogue product that it became. */
    product_id: text,
    position: text,
  },
  ['pharmacy_id', 'stock_item_id'],
  { indexes: [index('product_merges_local', ['pharmacy_id', 'local_product_id'])] },
)

/** Pairs that the pharmacy said are not the same product. */
export const productMergeDeclines = table(
  'product_merge_declines',
  { pharmacy_id: text, local_product_id: text, product_id: text, position: text },
  ['pharmacy_id', 'local_product_id', 'product_id'],
)
