/**
 * How a pharmacy wants to work: its details on receipts, its limits and its habits.
 */
import { table, text } from '../database/table.ts'

/** Only fields that were ever set have a row, with the latest value by position; all others take their defaults. */
export const pharmacySettings = table(
  'pharmacy_settings',
  { pharmacy_id: text, field: text, value: text, set_at: text },
  ['pharmacy_id', 'field'],
)
