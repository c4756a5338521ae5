import type { Entry, Evidence, PartedLog } from '@corvessa/domain-core/signed'
import {
  type CloudHeld,
  ed25519Verifier,
  heldOf,
  isCloudHeld,
  type SyncNodeOptions,
  type TimeKey,
  verifyCloudHeld,
} from '@corvessa/sync'
import type { OwnChain } from './own-chain.ts'

export interface LogEvents {
  /** Called when entries came in: other PCs' ones, or this PC's own that it lacked. */
  received(): void
  /** Called when this PC is joining, and couldn't keep the entries that it was sent. */
  notKept(error: unknown): void
  /** Called when another PC has signed two entries at one place. */
  split(found: Evidence): void
}

/** The log as sync uses it: it also tells `ownChain` what sync brings of this PC's own entries. */
export const watchedLog = (log: PartedLog, ownChain: OwnChain, { received, notKept, split }: LogEvents): PartedLog => {
  const tell = async (): Promise<void> => {
    await ownChain.refresh()
    received()
  }
  const telling = (how: 'receive' | 'takeIn') => async (entries: readonly Entry[]) => {
    await log[how](entries)
    await tell()
  }
  return {
    ...log,
    receive: telling('receive'),
    takeIn: telling('takeIn'),
    keep: async entries => {
      const isKept = await log.keep(entries).catch(error => {
        notKept(error)
        throw error
      })
      if (isKept) await tell()
      return isKept
    },
    noteEvidence: async found => {
      await log.noteEvidence(found)
      ownChain.evidence(found)
      for (const one of found) if (one.against === 'device' && one.reason === 'conflict') split(one)
    },
  }
}

type CloudHeldRelay = NonNullable<SyncNodeOptions['cloudHeld']>

export interface TellingOptions {
  pharmacyId: string
  deviceId: string
  timeKeys(): readonly TimeKey[]
  /** The corrected time. */
  now(): number
}

/** How long the cloud's word is fresh. An older one doesn't show that the cloud has no more entries by now. */
export const HELD_STALE_MS = 300_000

/** The relay of the cloud's word, which also tells this PC's own chain how much of it the cloud holds. */
export const relayTellingChain = (
  relay: CloudHeldRelay,
  ownChain: Pick<OwnChain, 'cloudSaid'>,
  { pharmacyId, deviceId, timeKeys, now }: TellingOptions,
): CloudHeldRelay => ({
  latest: relay.latest,
  heard: async (held: CloudHeld, from) => {
    const isTaken = await relay.heard(held, from)
    if (isCloudHeld(held) && held.pharmacyId === pharmacyId && verifyCloudHeld(held, timeKeys(), ed25519Verifier)) {
      await ownChain.cloudSaid(heldOf(held, deviceId), now() - held.t < HELD_STALE_MS)
    }
    return isTaken
  },
})
