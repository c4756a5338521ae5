/**
 * Customers who buy on credit, and what each of them owes.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

export const creditAccounts = table(
  'credit_accounts',
  {
    id: text,
    business_id: text,
    home_pharmacy_id: text,
    name: text,
    sort_name: text,
    phone: orNull(text),
    tin: orNull(text),
    /** Null is no limit. */
    credit_limit: orNull(bigint),
    search: text,
  },
  ['id'],
  { indexes: [index('credit_accounts_home', ['home_pharmacy_id', 'sort_name'])] },
)

/** The latest value of each detail by position, kept also while the account's own entry is still on its way. */
export const creditAccountSettings = table(
  'credit_account_settings',
  { credit_account_id: text, field: text, value: text, set_at: text },
  ['credit_account_id', 'field'],
)

/** What is owed is the sum of the amounts. */
export const creditMovements = table(
  'credit_movements',
  {
    /** What moved it; for a void, the void's id, ":" and the payment's. */
    id: text,
    credit_account_id: text,
    /** "sale", "void", "return", "repayment" or "adjustment". */
    kind: text,
    /** What it adds to the balance owed. */
    amount: bigint,
    at: bigint,
    position: text,
    sale_id: orNull(text),
    /** The sale's; for a return, the return's own number. */
    receipt_number: orNull(text),
    method: orNull(text),
    reference: orNull(text),
    till_session_id: orNull(text),
    staff_member_id: orNull(text),
    approval: orNull(text),
  },
  ['id'],
  {
    indexes: [
      index('credit_movements_account', ['credit_account_id']),
      index('credit_movements_till_session', ['till_session_id']),
    ],
  },
)
