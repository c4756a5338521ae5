/**
 * What the pharmacy asked a supplier to send.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** An order as it was sent: later changes of the supplier or the products leave it alone. */
export const purchaseOrders = table(
  'purchase_orders',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    number: text,
    supplier_id: text,
    supplier_name: text,
    lines: text,
    line_count: integer,
    note: orNull(text),
    staff_member_id: text,
    created_at: bigint,
    position: text,
    /** Begins with the whole number in lower case, then its words and those of the lines. */
    search: text,
  },
  ['id'],
  { indexes: [index('purchase_orders_position', ['pharmacy_id', 'position', 'id'])] },
)
