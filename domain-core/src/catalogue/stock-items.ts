/**
 * A stock item is a product as one pharmacy stocks it: at its own prices, in the packs that it keeps.
 */
import { type Columns, index, integer, table, text } from '../database/table.ts'

/** A pharmacy stocks a product once. */
export const stockItems = table(
  'stock_items',
  {
    id: text,
    pharmacy_id: text,
    product_id: text,
    /** JSON list of `{packLevel, price}`: those given at the start in their order, then those priced later. */
    prices: text,
  },
  ['id'],
  { unique: [index('stock_items_pharmacy_product', ['pharmacy_id', 'product_id'])] },
)

/** Every pharmacy that ever stocked anything. */
export const stockItemPharmacies = table('stock_item_pharmacies', { pharmacy_id: text }, ['pharmacy_id'])

const levelColumns = {
  pharmacy_id: text,
  stock_item_id: text,
  name: text,
  base_units: integer,
  /** Its place in the list. */
  idx: integer,
  /** JSON `{name, baseUnits}` as kept. */
  token: text,
  /** The same in standard spelling, unless two levels would then share a name. */
  standard_token: text,
  position: text,
} satisfies Columns

/** The pack levels that go before the product's own. A later list by position replaces the whole earlier one. */
export const stockItemLevels = table('stock_item_levels', levelColumns, ['pharmacy_id', 'stock_item_id', 'name'])

/** Pack levels that a catalogue product has here only because the pharmacy priced them with a size. */
export const stockItemPricedLevels = table('stock_item_priced_levels', levelColumns, [
  'pharmacy_id',
  'stock_item_id',
  'name',
])
