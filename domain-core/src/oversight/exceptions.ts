/**
 * The exceptions register: whatever an owner should look at, until someone has marked it seen.
 */
import { bigint, index, integer, orNull, real, table, text } from '../database/table.ts'

/** An exception comes from an entry, or is a flag that a rule derives and withdraws again when it no longer holds. */
export const exceptions = table(
  'exceptions',
  {
    /** The entry that raised it; for a derived flag, the flag's own id. */
    entry_id: text,
    kind: text,
    category: text,
    at: bigint,
    /** For a derived flag: the position it stands at, "|" and the flag's id. */
    position: text,
    device_id: text,
    /** Who acted, or asked. */
    staff_member_id: orNull(text),
    /** Who approved or recorded it. */
    by: orNull(text),
    amount: orNull(bigint),
    percent: orNull(real),
    receipt_number: orNull(text),
    count: orNull(integer),
    subject: orNull(text),
    stock_item_id: orNull(text),
    product_id: orNull(text),
    sale_id: orNull(text),
    reason: orNull(text),
    note: orNull(text),
    batch_number: orNull(text),
    /** Of all exceptions of one stretch, day or catalogue copy, only the first is kept. */
    span_key: orNull(text),
    detail: orNull(text),
  },
  ['entry_id'],
  {
    indexes: [
      index('exceptions_position', ['position']),
      // By size, whichever way the money went; those without an amount come before all others.
      index('exceptions_amount', ['(coalesce(abs("amount"), -1))', 'position']),
    ],
  },
)

/** The earliest mark by position stands, and stays when the exception is raised again by a rebuild. */
export const exceptionsSeen = table(
  'exceptions_seen',
  {
    entry_id: text,
    seen_by: text,
    seen_at: bigint,
    position: text,
    /** When an owner marked it outside the desktop program. */
    owner_app_marked_at: orNull(bigint),
  },
  ['entry_id'],
)
