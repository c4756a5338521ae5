/**
 * What the pharmacy calls its PCs.
 */
import { orNull, table, text } from '../database/table.ts'

/** The latest name that an owner chose stands; the name that the PC gave itself is kept from its first naming. */
export const pcNames = table(
  'pc_names',
  {
    device_id: text,
    chosen_name: orNull(text),
    chosen_at: orNull(text),
    given_name: orNull(text),
    given_at: orNull(text),
  },
  ['device_id'],
)
