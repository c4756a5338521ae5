/**
 * What a pack costs the customer. PCs that are apart may each price the same pack level: one price stands everywhere,
 * and the others are shown for review.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** Every price ever given. The first at a key stands. */
export const packLevelOffers = table(
  'pack_level_offers',
  {
    stock_item_id: text,
    pack_level: text,
    entry_position: text,
    pharmacy_id: text,
    price: bigint,
    /** 1 for a price given when the stock item was added. */
    base: integer,
    at_sale: integer,
    staff_member_id: orNull(text),
    at: bigint,
    base_units: orNull(bigint),
    /** The pack level's name in standard spelling. */
    level_word: text,
  },
  ['stock_item_id', 'pack_level', 'entry_position'],
  {
    indexes: [
      index(
        'pack_level_offers_sized',
        ['stock_item_id', 'base', 'entry_position', 'pack_level'],
        'base_units is not null',
      ),
      index('pack_level_offers_word', ['stock_item_id', 'level_word']),
      index('pack_level_offers_maker', ['staff_member_id', 'pharmacy_id', 'entry_position']),
    ],
  },
)

/** The standing price of each pack level that has one. */
export const packLevelPrices = table(
  'pack_level_prices',
  {
    stock_item_id: text,
    pack_level: text,
    pharmacy_id: text,
    price: bigint,
    base: integer,
    at_sale: integer,
    staff_member_id: orNull(text),
    at: bigint,
    entry_position: text,
    /** The standing price, then the differing ones from low to high, joined by "/": a review holds for this state only. */
    state: text,
    /** 1 when the price is one to review. */
    review: integer,
  },
  ['stock_item_id', 'pack_level'],
  { indexes: [index('pack_level_prices_review', ['pharmacy_id', 'review', 'at'])] },
)
