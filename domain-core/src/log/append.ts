/**
 * Adds one entry of this PC to its chain.
 *
 * Its position comes after those of all entries that are here, unless that would put it far ahead of the clock, and always
 * after this PC's last one. So on every PC, what a person had seen comes before what they did.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { attestedTimeOf, NO_TIME_PROOF, refuseControlCharacters, type TimeProofs } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { canonicalJson, utf8Length } from './canonical-json.ts'
import { readMeta } from './core-meta.ts'
import { entryRow } from './entries.ts'
import { type Entry, entryIdOf } from './entry.ts'
import { topOf } from './reads.ts'

export const MAX_ENTRY_BYTES = 3_000_000
/** How far another PC's entries may push a new one ahead of the clock. */
export const CLOCK_TOLERANCE_MS = 300_000
/** How far this PC's own signed reports may do so. A PC whose clock was put back must not fall behind them. */
export const MAX_REPORT_CARRY_MS = 86_400_000

export interface Clock {
  correctedNow(): number
  rawNow(): number
  /** The cloud's signed time that the clock goes by, if it has one. */
  timeProof?(): string | null
}

export interface DeviceIdentity {
  id: string
  pharmacyId: string
  businessId: string
  receiptPrefix: string
}

export interface AppendDeps {
  device: DeviceIdentity
  clock: Clock
  hasher: { hash(text: string): string }
  signer: { sign(text: string): string }
  timeProofs?: TimeProofs
}

const lastInOrder = prepared((db, _: object) =>
  db
    .selectFrom('entries')
    .select(['order_key', 'device_id'])
    .orderBy('order_key', 'desc')
    .orderBy('device_id', 'desc')
    .orderBy('sequence', 'desc')
    .limit(sql.lit(1)),
)

const reportOf = prepared((db, p: { device: string }) =>
  db.selectFrom('signed_reports').select('at').where('device_id', '=', p.device),
)

export const insertEntry = prepared((db, row: ReturnType<typeof entryRow>) => db.insertInto('entries').values(row))

export const appendEntry = async (
  trx: Transaction,
  { device, clock, hasher, signer, timeProofs }: AppendDeps,
  { type, version, payload }: Pick<Entry, 'type' | 'version' | 'payload'>,
): Promise<Entry> => {
  refuseControlCharacters(payload)
  const previous = await topOf.first(trx, { device: device.id })
  const last = await lastInOrder.first(trx, {})
  const reportedUpTo = await reportedUpToOf(trx, device.id)
  const now = clock.correctedNow()
  const sequence = (previous?.sequence ?? 0) + 1
  const unsigned = {
    id: entryIdOf(device.id, sequence),
    pharmacyId: device.pharmacyId,
    deviceId: device.id,
    sequence,
    rawTime: clock.rawNow(),
    correctedTime: now,
    order: orderOf(now, device.id, {
      ownLast: previous?.order_key ?? null,
      heldLast: last ? { order: last.order_key, deviceId: last.device_id } : null,
      reportedUpTo,
    }),
    timeProof: clock.timeProof?.() ?? NO_TIME_PROOF,
    type,
    version,
    payload,
    previousHash: previous?.hash ?? null,
  }
  const text = canonicalJson(unsigned)
  const hash = hasher.hash(text)
  const signature = signer.sign(hash)
  // The entry is written as JSON with its members in another order, which takes as many bytes.
  if (utf8Length(text) + utf8Length(`,"hash":"${hash}","signature":"${signature}"`) > MAX_ENTRY_BYTES) {
    refuse('entryTooLarge', 'That is too much to record at once: record it in smaller parts.')
  }
  const entry: Entry = { ...unsigned, hash, signature }
  await insertEntry(trx, entryRow(entry, attestedTimeOf(entry, timeProofs ?? null)))
  return entry
}

export interface HeldOrders {
  ownLast: number | null
  heldLast: { order: number; deviceId: string } | null
  reportedUpTo: number | null
}

export const orderOf = (now: number, deviceId: string, { ownLast, heldLast, reportedUpTo }: HeldOrders): number => {
  const followOn = heldLast === null ? now : heldLast.order + (heldLast.deviceId > deviceId ? 1 : 0)
  const afterReports = reportedUpTo === null ? now : reportedUpTo + 1
  return Math.max(
    now,
    Math.min(followOn, now + CLOCK_TOLERANCE_MS),
    Math.min(afterReports, now + MAX_REPORT_CARRY_MS),
    ownLast ?? Number.MIN_SAFE_INTEGER,
  )
}

export const reportMarkKey = (deviceId: string): string => `reportedUpTo:${deviceId}`

/** The latest time that a signed report of the PC says it had reached. */
export const reportedUpToOf = async (db: Db, deviceId: string): Promise<number | null> => {
  const mark = await readMeta(db, reportMarkKey(deviceId))
  const report = await reportOf.first(db, { device: deviceId })
  if (mark === null && !report) return null
  return Math.max(Number(mark ?? Number.MIN_SAFE_INTEGER), report?.at ?? Number.MIN_SAFE_INTEGER)
}
