/**
 * When the Master Catalogue changes the packs of a stocked product, the pharmacy accepts or declines the change.
 */
import { table, text } from '../database/table.ts'

/** A declined change is not offered again until the catalogue's pack levels are others than these. */
export const packLevelDeclines = table(
  'pack_level_declines',
  {
    pharmacy_id: text,
    stock_item_id: text,
    /** JSON, written as the catalogue product's own so that the two compare as text. */
    levels: text,
    position: text,
  },
  ['pharmacy_id', 'stock_item_id'],
)
