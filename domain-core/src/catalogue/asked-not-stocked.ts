/**
 * Customers ask for what the pharmacy does not stock; each asking is noted, so that it can be ordered.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

export const askedNotStocked = table(
  'asked_not_stocked',
  {
    entry_id: text,
    pharmacy_id: text,
    position: text,
    at: bigint,
    /** As it was typed, tidied. */
    word: text,
    /** Brings spellings together: without marks, capitals or punctuation. */
    word_key: text,
    count: integer,
    product_id: orNull(text),
    by: text,
  },
  ['entry_id'],
  {
    indexes: [
      index('asked_not_stocked_word', ['pharmacy_id', 'word_key', 'position']),
      index('asked_not_stocked_at', ['pharmacy_id', 'at']),
    ],
  },
)
