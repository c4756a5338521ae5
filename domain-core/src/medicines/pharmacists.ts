/**
 * The pharmacists of a pharmacy, and when one was on duty to supervise the sale of medicines.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

/** A period's start, confirmations and end may be heard in any order: each fills its own columns and leaves the rest. */
export const dutyPeriods = table(
  'duty_periods',
  {
    id: text,
    pharmacy_id: text,
    staff_member_id: text,
    device_id: orNull(text),
    till_session_id: orNull(text),
    registration_number: orNull(text),
    started_at: orNull(bigint),
    start_position: orNull(text),
    started_by: orNull(text),
    confirmed_at: orNull(bigint),
    ended_at: orNull(bigint),
    end_position: orNull(text),
    /** "handover", "markedOff" or "tillClosed". */
    end_reason: orNull(text),
    ended_by: orNull(text),
  },
  ['id'],
  { indexes: [index('duty_periods_start', ['pharmacy_id', 'start_position'])] },
)
