/**
 * Settings that were changed on PCs apart from each other: which change stands, and which was lost unseen.
 */
import { bigint, orNull, table, text } from '../database/table.ts'

/** Every change of every setting. Whose setting it is stands in `subject`, as its kind, ":" and its id. */
export const settingChanges = table(
  'setting_changes',
  {
    subject: text,
    field: text,
    entry_id: text,
    position: text,
    device_id: text,
    sequence: bigint,
    at: bigint,
    value: text,
    previous: orNull(text),
    by: orNull(text),
    /** JSON list of how far each PC's entries were held when the change was made. */
    seen: orNull(text),
  },
  ['subject', 'field', 'position'],
)

/** The changes in force: none of them was made with knowledge of another. More than one means a conflict. */
export const settingFrontier = table('setting_frontier', { subject: text, field: text, position: text }, [
  'subject',
  'field',
  'position',
])

/** How far any change of the field had seen each PC's entries. Only ever raised. */
export const settingSeen = table('setting_seen', { subject: text, field: text, device_id: text, sequence: bigint }, [
  'subject',
  'field',
  'device_id',
])
