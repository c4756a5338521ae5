/** Messages between the page and the writer about PCs that leave the pharmacy. */
import type { PcDraining, PcRetired, ReportReason } from '@corvessa/cloud'
import type { DeviceRetirement } from '@corvessa/domain-core'

/** Says that this PC itself was retired, for good. */
export interface OwnRetirement {
  at: number
  reason: DeviceRetirement['reason']
  replacedBy: string | null
}

/**
 * Whether this PC may be set up afresh: one that was retired, by an Owner who is signed in there, or one that lacks records,
 * by an Owner who has proved who they are. "withoutRecords": it lacks some, or its chain split. A new PC that went on with
 * them would never get what they lack.
 */
export type MayLeave = 'no' | 'withRecords' | 'withoutRecords'

/** How far the replacement has come of the PC whose place this one takes. */
export interface ReplaceView {
  prefix: string
  name: string | null
  /** "draining": the cloud waits for what that PC still holds. "offline": the cloud couldn't be asked. */
  state: 'draining' | 'offline'
  /** Whether the cloud hears from the old PC, so that it is worth waiting for. */
  reachable: boolean
  /** Somebody asked not to wait for the old PC. */
  retireAsked: boolean
}

/** An owner's report that a PC is lost, stolen or no longer used. The password is passed to the cloud and kept nowhere. */
export interface PcReport {
  deviceId: string
  reason: ReportReason
  /** For an unused PC: retires it without waiting for records that it hasn't sent. */
  retireNow?: boolean
  email: string
  password: string
}

export type PcReported = (PcRetired | PcDraining)['state']
