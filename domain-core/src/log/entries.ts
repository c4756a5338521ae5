import { bigint, type Columns, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import { NO_TIME_PROOF } from '../vocabulary/checks.ts'
import type { Entry } from './entry.ts'

/** The entry types whose newest entry of a PC is looked up. Each has an index of its own. */
export const LOOKED_UP = [
  'sale',
  'saleReturned',
  'unseenSaleReturned',
  'purchaseOrderCreated',
  'unsentOverdue',
  'chainSplit',
] as const

/** The members of an entry, a column each. */
const signedColumns = {
  id: text,
  pharmacy_id: text,
  device_id: text,
  sequence: bigint,
  raw_time: bigint,
  corrected_time: bigint,
  order_key: bigint,
  type: text,
  version: integer,
  payload: text,
  previous_hash: orNull(text),
  hash: text,
  signature: text,
  time_proof: text,
} satisfies Columns

/** The columns that the database of every version of the program has. */
export const SIGNED_COLUMNS = Object.keys(signedColumns)

/** Every entry of every PC that is here, as it was signed. Never changed, never deleted. */
const entryColumns = { ...signedColumns, attested_time: orNull(bigint) } satisfies Columns

export const entries = table('entries', entryColumns, ['id'], {
  unique: [index('entries_device_sequence', ['device_id', 'sequence'])],
  indexes: [
    index('entries_attested_order', ['order_key', 'device_id', 'sequence'], 'attested_time is not null'),
    // Empty on a PC that never spoke with the cloud, so it costs a sale nothing there.
    index('entries_unproven', ['time_proof'], `attested_time is null and time_proof <> '${NO_TIME_PROOF}'`),
    index('entries_replay_order', ['order_key', 'device_id', 'sequence']),
    ...LOOKED_UP.map(type => index(`entries_newest_${type}`, ['device_id', 'sequence'], `type = '${type}'`)),
  ],
})

/** Entries of other PCs that came before the ones they follow. */
export const entriesWaiting = table('entries_waiting', entryColumns, ['id'], {
  unique: [index('entries_waiting_device_sequence', ['device_id', 'sequence'])],
})

export type EntryRow = Row<typeof entries>

export const entryRow = (entry: Entry, attestedTime: number | null = null): EntryRow => ({
  id: entry.id,
  pharmacy_id: entry.pharmacyId,
  device_id: entry.deviceId,
  sequence: entry.sequence,
  raw_time: entry.rawTime,
  corrected_time: entry.correctedTime,
  order_key: entry.order,
  type: entry.type,
  version: entry.version,
  payload: JSON.stringify(entry.payload),
  previous_hash: entry.previousHash,
  hash: entry.hash,
  signature: entry.signature,
  time_proof: entry.timeProof,
  attested_time: attestedTime,
})

export const loggedEntryOf = (row: Omit<EntryRow, 'attested_time'>): Entry => ({
  id: row.id,
  pharmacyId: row.pharmacy_id,
  deviceId: row.device_id,
  sequence: row.sequence,
  rawTime: row.raw_time,
  correctedTime: row.corrected_time,
  order: row.order_key,
  timeProof: row.time_proof,
  type: row.type,
  version: row.version,
  payload: JSON.parse(row.payload),
  previousHash: row.previous_hash,
  hash: row.hash,
  signature: row.signature,
})
