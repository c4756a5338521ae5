/**
 * Prices given at the counter, or differently on two PCs, are looked at once by someone who may set prices.
 */
import { bigint, table, text } from '../database/table.ts'

/** A review is of one state of the price: when another price is offered, it is due again. The earliest stands. */
export const priceReviews = table(
  'price_reviews',
  { stock_item_id: text, pack_level: text, state: text, position: text, staff_member_id: text, at: bigint },
  ['stock_item_id', 'pack_level', 'state'],
)
