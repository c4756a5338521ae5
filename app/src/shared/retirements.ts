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
 * Whether this PC, since it was retired, may be set up afresh by who is signed in. "withoutRecords": an older copy of them
 * was put back before, and whoever went on with it would never get what it lacks.
 */
export type MayLeave = 'no' | 'withRecords' | 'withoutRecords'

/** How far it is with the PC whose place this one takes. */
export interface ReplaceView {
  prefix: string
  name: string | null
  /** "draining": the cloud waits for what that PC still holds. "offline": the cloud couldn't be asked. */
  state: 'draining' | 'offline'
  /** Whether the cloud hears from it, so that waiting is worth it. */
  reachable: boolean
  /** Somebody asked not to wait for the old PC. */
  retireAsked: boolean
}

/** An owner's word that a PC is gone. The password is passed to the cloud and kept nowhere. */
export interface PcReport {
  deviceId: string
  reason: ReportReason
  /** For an unused PC: retires it without waiting for records that it hasn't sent. */
  retireNow?: boolean
  email: string
  password: string
}

export type PcReported = (PcRetired | PcDraining)['state']
