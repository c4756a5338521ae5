/**
 * A batch's number and expiry can be added or put right after it came in.
 */
import { index, table, text } from '../database/table.ts'

/** The latest value of each detail by position, kept also while the batch itself is still on its way. */
export const batchSettings = table('batch_settings', { batch_id: text, field: text, value: text, set_at: text }, [
  'batch_id',
  'field',
])

/** The entries that changed a batch's details, for its history. */
export const batchChanges = table('batch_changes', { entry_id: text, batch_id: text, position: text }, ['entry_id'], {
  indexes: [index('batch_changes_batch', ['batch_id', 'position'])],
})
