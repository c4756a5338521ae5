/**
 * A customer brings back what was bought, and is refunded. The sale may have been made on a PC whose entries are not
 * here yet: such an unseen return waits for it.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

export const saleReturns = table(
  'sale_returns',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    /** While an unseen return waits: "unseen:" and the receipt number. */
    sale_id: text,
    till_session_id: text,
    return_sequence: bigint,
    return_number: text,
    /** The sale's. */
    receipt_number: text,
    returned_at: bigint,
    position: text,
    total: bigint,
    cash_refund: bigint,
    credit_refund: bigint,
    /** The part that had been bought on credit and repaid since, and so was refunded in cash. */
    repaid_in_cash: bigint,
    repaid_in_cash_approval: orNull(text),
    credit_account_id: orNull(text),
    /** Base units that did not go back into stock. */
    written_off: bigint,
    requested_by: text,
    approved_by: text,
    approval: text,
    lines: text,
    waiting: integer,
    /** The gravest of `mismatches`. */
    mismatch: orNull(text),
    /** JSON list of how the return differs from its sale, gravest first. */
    mismatches: text,
    no_match: integer,
    entry_id: text,
  },
  ['id'],
  {
    indexes: [
      index('sale_returns_waiting', ['waiting', 'no_match', 'returned_at']),
      index('sale_returns_pharmacy_time', ['pharmacy_id', 'returned_at', 'id']),
      index('sale_returns_pharmacy_total', ['pharmacy_id', 'total', 'id']),
      index('sale_returns_sale', ['sale_id']),
      index('sale_returns_credit_account', ['credit_account_id']),
      index('sale_returns_till_session', ['till_session_id']),
    ],
  },
)

/** What was returned of each sale line. An unseen return has lines here once its sale is found. */
export const saleReturnLines = table(
  'sale_return_lines',
  {
    return_id: text,
    /** The line of the sale. */
    line: integer,
    sale_id: text,
    stock_item_id: text,
    /** In the pack level that was sold. */
    quantity: bigint,
    restock: integer,
  },
  ['return_id', 'line'],
  { indexes: [index('sale_return_lines_sale', ['sale_id', 'line'])] },
)
