import { setTimeout as wait } from 'node:timers/promises'
import { ed25519FrameVerifier, openSyncNode, type SyncNode } from '@corvessa/sync'
import { sha256 } from '../pharmacy-pc.ts'
import type { Pharmacy } from './accounts.ts'
import type { RegisteredPcs } from './registered-pcs.ts'
import type { CloudWord } from './word.ts'

/** The cloud says anew which entries it has, but only after this time, and not after each of many frames. */
const HELD_AFTER_MS = 100

/** The cloud among the nodes of a pharmacy: it keeps what the PCs send, and brings it to the others. */
export const openCloudNode = (pharmacy: Pharmacy, pcs: RegisteredPcs, word: CloudWord): SyncNode => {
  const { store } = pharmacy.log
  let isToldSoon = false
  const tellHeld = async (): Promise<void> => {
    if (isToldSoon) return
    isToldSoon = true
    await wait(HELD_AFTER_MS, null, { ref: false })
    isToldSoon = false
    node.shareCloudHeld(pcs.heldOf(pharmacy))
  }
  const receive: typeof store.receive = async entries => {
    await store.receive(entries)
    const senders = new Set(entries.map(({ deviceId }) => deviceId))
    for (const pc of pharmacy.pcs) if (senders.has(pc.deviceId)) pc.lastSeenAt = word.now()
    void tellHeld()
  }
  const after = (ms: number, then: () => void) => {
    const timer = setTimeout(then, ms).unref()
    return () => clearTimeout(timer)
  }
  const node = openSyncNode({
    id: 'cloud',
    pharmacyId: pharmacy.pharmacyId,
    store: { ...store, receive },
    hasher: sha256,
    verifier: ed25519FrameVerifier,
    keys: pcs.keysOf(pharmacy),
    clock: { now: () => word.now(), after },
    cloudHeld: { latest: () => pcs.heldOf(pharmacy), heard: () => false },
    capabilities: [],
  })
  return node
}
