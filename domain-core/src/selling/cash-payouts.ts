/**
 * Cash taken out of a till for something other than change, with someone's approval.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

export const cashPayouts = table(
  'cash_payouts',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    till_session_id: text,
    amount: bigint,
    paid_at: bigint,
    approval: text,
    requested_by: text,
    approved_by: text,
    reason: text,
    note: orNull(text),
  },
  ['id'],
  { indexes: [index('cash_payouts_till_session', ['till_session_id'])] },
)
