/**
 * PCs that no longer belong to the pharmacy: replaced, lost, stolen or unused.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** Whether each retirement held is signed by the cloud. Without that signature it retires nothing. */
export const retirementChecks = table('retirement_checks', { entry_id: text, signed: integer }, ['entry_id'])

/** The earliest signed retirement of a PC by position stands. */
export const retiredDevices = table(
  'retired_devices',
  {
    device_id: text,
    retired_at: bigint,
    /** "replaced", "lost", "stolen" or "unused". */
    reason: text,
    replaced_by: orNull(text),
    /** The newest of its entries that the cloud held. */
    held_sequence: orNull(bigint),
    held_at: orNull(bigint),
    data_loss: integer,
    by: orNull(text),
    position: text,
    entry_id: text,
  },
  ['device_id'],
  { indexes: [index('retired_devices_replaced_by', ['replaced_by'])] },
)
