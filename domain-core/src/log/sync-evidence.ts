import { bigint, integer, orNull, table, text } from '../database/table.ts'

/** What sync sessions found against a peer or a PC: a row for each kind of finding, counted. */
export const syncEvidence = table(
  'sync_evidence',
  {
    against: text,
    subject: text,
    device_id: orNull(text),
    reason: text,
    entry_id: orNull(text),
    sequence: orNull(bigint),
    other_device_id: orNull(text),
    from_node: text,
    first_at: bigint,
    last_at: bigint,
    count: integer,
  },
  ['against', 'subject', 'reason', 'from_node'],
)
