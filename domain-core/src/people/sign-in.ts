/**
 * Staff sign in with a PIN; too many wrong ones in a row lock them out of that PC for a while.
 */
import { bigint, integer, orNull, table, text } from '../database/table.ts'

/** Each PC counts for itself: only a later entry of the same PC replaces its row. */
export const signInAttempts = table(
  'sign_in_attempts',
  {
    device_id: text,
    staff_member_id: text,
    failures_in_a_row: integer,
    locked_until: orNull(bigint),
    sequence: bigint,
    set_at: text,
  },
  ['device_id', 'staff_member_id'],
)

/** Every PIN that was set, so that the standing one is the same on every PC, whatever was heard first. */
export const pinHistory = table(
  'pin_history',
  {
    staff_member_id: text,
    position: text,
    /** "added", "reset", "changed" or "rehashed". */
    kind: text,
    pin_hash: text,
    one_time: orNull(integer),
    /** The hash that a rehashed PIN takes the place of. */
    replaces: orNull(text),
  },
  ['staff_member_id', 'position'],
)
