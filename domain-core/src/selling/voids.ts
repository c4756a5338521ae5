/**
 * A void undoes a whole sale, as if it had not been made.
 */
import { bigint, index, table, text } from '../database/table.ts'

/** A sale is voided once: the earliest void by position stands, and only its stock comes back. */
export const saleVoids = table(
  'sale_voids',
  { sale_id: text, void_id: text, voided_at: bigint, approval: text, entry_id: text, position: text },
  ['sale_id'],
  { indexes: [index('sale_voids_voided_at', ['voided_at'])] },
)
