/**
 * Anybody on the network can send again what a PC announced, also from elsewhere. So an announcement counts only while it
 * is new, and from few addresses. The times of a PC whose clock is far off are judged among themselves.
 */
import type { Announcement } from './announcement.ts'
import { MAX_DEVICES_HEARD } from './peers.ts'

/** How much later than a newer one an announcement may arrive. */
const ANNOUNCE_REORDER_S = 60
const ADDRESSES_PER_ANNOUNCEMENT = 2

interface Lane {
  newest: number
  /** The addresses from which each announcement was taken. */
  taken: Map<string, { at: number; from: Set<string> }>
}

export class Replays {
  private readonly lanes = new Map<string, { near: Lane; far: Lane }>()

  take({ deviceId, at, goodbye }: Announcement, from: string, near: boolean): boolean {
    const lane = this.lanesOf(deviceId)[near ? 'near' : 'far']
    if (at < lane.newest - ANNOUNCE_REORDER_S) return false
    if (!near && !goodbye && at <= lane.newest) return false
    lane.newest = Math.max(lane.newest, at)
    const key = `${at} ${goodbye}`
    const announcement = lane.taken.get(key) ?? { at, from: new Set() }
    if (!announcement.from.has(from) && announcement.from.size === ADDRESSES_PER_ANNOUNCEMENT) return false
    announcement.from.add(from)
    lane.taken.set(key, announcement)
    for (const [old, { at: time }] of lane.taken) if (time < lane.newest - ANNOUNCE_REORDER_S) lane.taken.delete(old)
    return true
  }

  forget(deviceId: string): void {
    this.lanes.delete(deviceId)
  }

  private lanesOf(deviceId: string) {
    const known = this.lanes.get(deviceId)
    if (known) return known
    const lane = (): Lane => ({ newest: Number.NEGATIVE_INFINITY, taken: new Map() })
    const lanes = { near: lane(), far: lane() }
    this.lanes.set(deviceId, lanes)
    const [oldest] = this.lanes.keys()
    if (this.lanes.size > MAX_DEVICES_HEARD && oldest !== undefined) this.lanes.delete(oldest)
    return lanes
  }
}
