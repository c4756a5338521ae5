/**
 * What a removed staff member, or one without the right, still did on a PC that had not heard of it.
 */
import { bigint, orNull, table, text } from '../database/table.ts'

/** Everything that anyone did or approved, with the right it needed, so that a removal heard of later finds it. */
export const staffActions = table(
  'staff_actions',
  {
    staff_member_id: text,
    pharmacy_id: text,
    position: text,
    entry_id: text,
    entry_type: text,
    /** A permission, "owner", or none. */
    needs: orNull(text),
    at: bigint,
    device_id: text,
  },
  ['staff_member_id', 'pharmacy_id', 'position', 'entry_id'],
)
