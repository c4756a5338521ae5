/**
 * A PC leaves the pharmacy: another takes its place, or its owner reports it. One that still works is drained first: the
 * cloud waits until it has sent what it holds, unless it is told not to.
 */
import type { DeviceProof } from '@corvessa/sync'
import type { CloudTime, DeviceRetirement } from './devices.ts'

/** Asked by the PC that takes the other's place. */
export interface AskReplace {
  /** For "replace". */
  proof: DeviceProof
  /** Somebody chose not to wait for what the old PC holds. */
  retireNow: boolean
  /** Whether the old PC is heard on the local network just now. */
  onLan: boolean
}

export interface PcRetired {
  state: 'retired'
  retirement: DeviceRetirement
}

export interface PcDraining {
  state: 'draining'
  /** It was heard from lately, and is worth waiting for. */
  reachable: boolean
  /** Null for never. */
  lastSeenAt: number | null
}

/** With "none" there is nothing to replace. */
export type ReplaceStatus = { cloudTime: CloudTime } & (PcRetired | PcDraining | { state: 'none' })

export type ReportReason = Exclude<DeviceRetirement['reason'], 'replaced'>

/** A lost or stolen PC is retired at once; an unused one is drained first. */
export interface RetirePc {
  reason: ReportReason
  retireNow?: boolean | null
}
