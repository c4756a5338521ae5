/**
 * The activity log: who did what, when and on which PC, one line for each entry worth reading.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'
import type { WordIndex } from '../database/words.ts'

/** Rows are only ever added: the word index keeps no track of changes. */
export const activity = table(
  'activity',
  {
    entry_id: text,
    position: text,
    at: bigint,
    device_id: text,
    entry_type: text,
    activity_type: text,
    staff_member_id: orNull(text),
    approved_by: orNull(text),
    /** The staff member whom it was done to. */
    about: orNull(text),
    subject: orNull(text),
    receipt_number: orNull(text),
    amount: orNull(bigint),
    reason: orNull(text),
    note: orNull(text),
    sale_id: orNull(text),
    product_id: orNull(text),
    role_id: orNull(text),
    credit_account_id: orNull(text),
    batch_number: orNull(text),
    owner_app_marked_at: orNull(bigint),
    /** The row's texts as written, in lower case: unlike other search columns not cut into words. */
    search: text,
  },
  ['entry_id'],
  {
    indexes: [
      index('activity_position', ['position']),
      index('activity_type_position', ['activity_type', 'position']),
      index('activity_device_position', ['device_id', 'position']),
      index('activity_at', ['at']),
      ...['staff_member_id', 'approved_by', 'about', 'sale_id', 'product_id', 'role_id', 'credit_account_id'].map(
        column => index(`activity_${column}`, [column], `${column} is not null`),
      ),
    ],
  },
)

export const activityWords = { name: 'activity_words', of: activity, column: 'search' } as const satisfies WordIndex
