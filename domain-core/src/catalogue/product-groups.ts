/**
 * Groups in which a pharmacy arranges its products on the sale screen.
 */
import { index, integer, orNull, table, text } from '../database/table.ts'

/** Naming, adding and deleting may be heard in any order. A group once deleted stays deleted. */
export const productGroups = table(
  'product_groups',
  {
    pharmacy_id: text,
    /** A starter group's is "starter:" and its key. */
    group_id: text,
    name: orNull(text),
    name_set_at: orNull(text),
    added_at: orNull(text),
    deleted_at: orNull(text),
  },
  ['pharmacy_id', 'group_id'],
)

export const productGroupOrders = table(
  'product_group_orders',
  {
    pharmacy_id: text,
    /** JSON list. */
    group_ids: text,
    set_at: text,
  },
  ['pharmacy_id'],
)

/** A product taken out keeps its row, so that an addition from before it, heard of later, does not bring it back. */
export const productGroupMembers = table(
  'product_group_members',
  { pharmacy_id: text, group_id: text, product_id: text, member: integer, set_at: text },
  ['pharmacy_id', 'group_id', 'product_id'],
  { indexes: [index('product_group_members_product', ['pharmacy_id', 'product_id'])] },
)
