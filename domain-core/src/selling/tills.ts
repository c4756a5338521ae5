/**
 * A till session is a cash drawer from its opening float to the counting of its cash.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

/** Opening and close may be heard in any order: each fills its own columns and leaves the rest. */
export const tillSessions = table(
  'till_sessions',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    opened_by: orNull(text),
    opened_at: orNull(bigint),
    opening_float: orNull(bigint),
    closed_by: orNull(text),
    closed_at: orNull(bigint),
    expected_cash: orNull(bigint),
    counted_cash: orNull(bigint),
    /** Counted less expected. */
    variance: orNull(bigint),
  },
  ['id'],
  {
    indexes: [index('till_sessions_device', ['device_id']), index('till_sessions_opened', ['opened_at', 'id'])],
  },
)

/** A till closed twice keeps both closes: the first by position stands. */
export const tillCloses = table(
  'till_closes',
  {
    entry_id: text,
    till_session_id: text,
    position: text,
    closed_by: text,
    closed_at: bigint,
    expected_cash: bigint,
    counted_cash: bigint,
    variance: bigint,
  },
  ['entry_id'],
  { indexes: [index('till_closes_session', ['till_session_id', 'position'])] },
)
