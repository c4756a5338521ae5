/** What may be missing of a retired PC's records: its newest entries may have been on its own disk only. */
import type { Row } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { retiredDevices } from './retirements.ts'

/** The kinds of exceptions that show these facts. Their `subject` is the PC. */
export const RETIREMENT_KINDS = ['dataLoss', 'afterRetirement'] as const

export interface RetiredRecords {
  deviceId: string
  reason: string
  replacedBy: string | null
  /** The newest entry that it made before its retirement and that is held, here or in the cloud. */
  heldSequence: number | null
  /** The time of its newest entry here, from which on records may be missing; null without any entry. */
  from: number | null
  /** How many entries are held here that the cloud did not hold. */
  recovered: number
  /** True when there are entries here that it made after its retirement, so that everything before is here too. */
  wholeBefore: boolean
  /** Always false: nothing in the log can prove that no record is missing any more. */
  filled: false
  to: number
}

export const readRetiredRecords = async (
  db: Db,
  deviceIds: readonly string[],
): Promise<Map<string, RetiredRecords>> => {
  if (deviceIds.length === 0) return new Map()
  const rows = await db.selectFrom('retired_devices').selectAll().where('device_id', 'in', deviceIds).execute()
  const read = new Map<string, RetiredRecords>()
  for (const row of rows) read.set(row.device_id, await recordsOf(db, row))
  return read
}

const recordsOf = async (db: Db, retirement: Row<typeof retiredDevices>): Promise<RetiredRecords> => {
  const { device_id: deviceId, retired_at: to, held_sequence, held_at } = retirement
  const heldByCloud = held_sequence ?? 0
  const made = db.selectFrom('entries').where('device_id', '=', deviceId)
  const before = made.where('corrected_time', '<', to)
  const newest = await made.select('corrected_time').orderBy('sequence', 'desc').limit(1).executeTakeFirst()
  const newestBefore = await before
    .select(['sequence', 'corrected_time'])
    .orderBy('sequence', 'desc')
    .limit(1)
    .executeTakeFirst()
  const { recovered } = await before
    .select(({ fn }) => fn.countAll<number>().as('recovered'))
    .where('sequence', '>', heldByCloud)
    .executeTakeFirstOrThrow()
  const knownHere = newestBefore !== undefined && newestBefore.sequence > heldByCloud
  return {
    deviceId,
    reason: retirement.reason,
    replacedBy: retirement.replaced_by,
    heldSequence: knownHere ? newestBefore.sequence : held_sequence,
    from: knownHere ? newestBefore.corrected_time : held_at,
    recovered: Number(recovered),
    wholeBefore: newest !== undefined && newest.corrected_time >= to,
    filled: false,
    to,
  }
}
