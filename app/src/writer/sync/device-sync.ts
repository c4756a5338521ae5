import { createHash } from 'node:crypto'
import {
  type DeviceKey,
  ed25519FrameVerifier,
  type HeldKeys,
  openSyncNode,
  ownKey,
  PharmacyKeys,
  type SyncNodeOptions,
  signerOf,
} from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import { after } from './waits.ts'

type Relays = Pick<
  SyncNodeOptions,
  'time' | 'cloudHeld' | 'ownerMarks' | 'catalogue' | 'contributions' | 'ownChain' | 'store' | 'onUnknownPc'
>

export interface DeviceSyncOptions extends Relays {
  secrets: Pick<DeviceSecrets, 'identity' | 'signingKey'>
  lanKeys: HeldKeys
  /** The corrected time. */
  now(): number
}

export type DeviceSync = ReturnType<typeof openDeviceSync>

/** This PC as a node of sync, with the keys by which it believes other PCs. */
export const openDeviceSync = ({ secrets, lanKeys, now, ...relays }: DeviceSyncOptions) => {
  const { id, pharmacyId } = secrets.identity
  const signer = signerOf(secrets.signingKey)
  const own = ownKey(id, pharmacyId, secrets.signingKey)
  const keys = new PharmacyKeys({ pharmacyId, now, own }, lanKeys.keys, lanKeys.version)
  const node = openSyncNode({
    ...relays,
    id,
    pharmacyId,
    hasher: { hash: text => createHash('sha256').update(text).digest('hex') },
    verifier: ed25519FrameVerifier,
    keys: keys.entries,
    clock: { now: Date.now, after },
    reporting: { now, signer },
    // Without the error's text, which may quote a record.
    onFailure: () => console.error('writer: sync failed, trying again'),
    onTooLarge: entry =>
      console.error(`writer: an Entry too large to send is held (${entry.id}, ${entry.bytes} bytes)`),
  })
  return {
    node,
    keys,
    signer,
    /** Answers whether the list says anything new. */
    keysChanged: (list: readonly DeviceKey[], version: number): boolean => {
      const isNew = keys.replace(list, version)
      if (isNew) void node.keysChanged()
      return isNew
    },
  }
}
