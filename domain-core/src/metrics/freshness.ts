/** How fresh the figures of a whole pharmacy are. They lack a PC's newest records until that PC syncs. */
import { byCodeUnits } from '../log/position.ts'

/** A PC that has sent everything within the last hour is not behind. */
const FRESHNESS_BEHIND_MS = 3_600_000

export interface PcSync {
  deviceId: string
  /** When its records last arrived; null if they never did. */
  lastSyncAt: number | null
  /** For a PC that never synced: the time from which its records are missing. */
  since?: number | null
}

export interface PcBehind {
  deviceId: string
  lastSyncAt: number | null
  /** The time from which its records may be missing. */
  since: number | null
  behindMs: number | null
}

export interface Freshness {
  /** The time up to which the records of every PC are there; null when that isn't known. */
  asOf: number | null
  /** The PC whose records have been missing for longest comes first. */
  behind: PcBehind[]
}

const missingSince = ({ lastSyncAt, since }: PcSync): number | null => lastSyncAt ?? since ?? null

export const freshnessOf = (pcs: readonly PcSync[], now: number): Freshness => {
  const sinces = pcs.map(missingSince)
  const behind = pcs
    .filter(({ lastSyncAt }) => lastSyncAt === null || now - lastSyncAt > FRESHNESS_BEHIND_MS)
    .map((pc): PcBehind => {
      const since = missingSince(pc)
      const behindMs = since === null ? null : Math.max(0, now - since)
      return { deviceId: pc.deviceId, lastSyncAt: pc.lastSyncAt, since, behindMs }
    })
    .sort(
      (a, b) =>
        (a.since ?? Number.NEGATIVE_INFINITY) - (b.since ?? Number.NEGATIVE_INFINITY) ||
        byCodeUnits(a.deviceId, b.deviceId),
    )
  const known = sinces.filter(since => since !== null)
  return { asOf: pcs.length === 0 || known.length < pcs.length ? null : Math.min(now, ...known), behind }
}
