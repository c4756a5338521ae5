/**
 * The pharmacy's own settings that were changed on two PCs while they were apart: the change that holds, and the one
 * that was lost, so that the owner can see whether it is the right one that holds.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor } from '../people/actor.ts'
import { settingKinds } from '../projections/setting-kinds.ts'
import { readReceiptPrefix } from '../selling/sales/sales.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { flagPosition } from './exceptions.ts'
import { readPcNames } from './pc-names.ts'
import { lostId } from './settings-rules.ts'

/** One side of a conflict: what was set, when, where and by whom. */
export interface ChangeMade {
  value: unknown
  at: number
  deviceId: string
  deviceLabel: string | null
  deviceName: string | null
  by: string | null
  byName: string | null
}

export interface LostChange {
  /** The kind of thing, "." and the setting. */
  setting: string
  lost: ChangeMade
  kept: ChangeMade
}

const KIND = 'pharmacy'

export const openLostChanges = (deps: { db: Db; pharmacyId: string; requireActor: RequireActor }) => ({
  queries: {
    lostChanges: async ({ subject }: { subject: string }): Promise<LostChange[]> => {
      const { db, pharmacyId, requireActor } = deps
      await requireActor(db)
      if (subject !== KIND) refuse('invalidFilter', 'No such settings to read.')
      return readLostChanges(db, pharmacyId)
    },
  },
})

const changesWithFlags = prepared((db, p: { subject: string }) =>
  db
    .selectFrom('setting_changes as change')
    .leftJoin('staff_members as staff', 'staff.id', 'change.by')
    .leftJoin('exceptions as flag', join =>
      join.on('flag.entry_id', '=', sql<string>`'lost:' || change.entry_id || ':' || change.field`),
    )
    .select(['change.entry_id', 'change.field', 'change.position', 'change.value', 'change.at', 'change.device_id'])
    .select(['change.by', 'staff.name as by_name', 'flag.position as flagged_at'])
    .where('change.subject', '=', p.subject)
    .orderBy('change.position'),
)

type ChangeRow = Awaited<ReturnType<typeof changesWithFlags>>[number]

/** For each setting the latest change that was lost; the newest first. */
const readLostChanges = async (db: Db, pharmacyId: string): Promise<LostChange[]> => {
  const changes = await changesWithFlags(db, { subject: `${KIND}:${pharmacyId}` })
  const latest = new Map<string, { lost: ChangeRow; kept: ChangeRow }>()
  for (const lost of changes) {
    const { field, flagged_at: flaggedAt } = lost
    if (flaggedAt === null) continue
    const id = lostId(lost.entry_id, field)
    const kept = changes.find(other => other.field === field && flagPosition(other.position, id) === flaggedAt)
    if (kept && settingKinds.get(KIND)?.fields.includes(field)) latest.set(field, { lost, kept })
  }
  const devices = [...latest.values()].flatMap(({ lost, kept }) => [lost.device_id, kept.device_id])
  const names = await readPcNames(db, devices)
  const labels = new Map<string, string | null>()
  for (const device of new Set(devices)) labels.set(device, await readReceiptPrefix(db, device))
  const made = (change: ChangeRow): ChangeMade => ({
    value: JSON.parse(change.value),
    at: change.at,
    deviceId: change.device_id,
    deviceLabel: labels.get(change.device_id) ?? null,
    deviceName: names.get(change.device_id) ?? null,
    by: change.by,
    byName: change.by_name,
  })
  return [...latest]
    .map(([field, { lost, kept }]) => ({ setting: `${KIND}.${field}`, lost: made(lost), kept: made(kept) }))
    .sort((a, b) => b.lost.at - a.lost.at)
}
