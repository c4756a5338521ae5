/** Messages between the main process and the LAN process. Both are of the same version. */
import type { HeldKeys } from '@corvessa/sync'
import type { LanProven } from './lan-proven.ts'

export interface LanSecrets {
  /** 32 bytes in hex, part of the keys of every connection. */
  psk: string
  /** 8 bytes in hex, by which a pharmacy's PCs know their own announcements. */
  tag: string
  /** 32 bytes in hex, which sign announcements. */
  announceKey: string
}

/** How PCs find each other: on the network, or in development by a folder on one machine. */
export type LanDiscovery = { kind: 'mdns' } | { kind: 'folder'; folder: string }

/** Sent once, right after the LAN process has started, with its port to the writer. */
export interface LanOpenMessage {
  type: 'open'
  deviceId: string
  pharmacyId: string
  secrets: LanSecrets
  /** This PC's public key, as SPKI DER in base64. */
  publicKey: string
  keys: HeldKeys
  discovery: LanDiscovery
  proven: LanProven
  /** Whether other PCs may reach this one. Until that is `decided`, they can't. */
  listening: boolean
  decided: boolean
}

export type ToLan =
  LanOpenMessage | { type: 'keys'; keys: HeldKeys['keys']; version: number } | { type: 'listening'; on: boolean }

export type FromLan =
  /** The port on which other PCs reach this one, or 0. */
  | { type: 'ready'; port: number }
  | { type: 'failed'; message: string }
  | { type: 'proven'; proven: LanProven }
  /** A PC was heard that isn't on the key list. */
  | { type: 'keysWanted' }

/** How often at most a fresher key list is asked for because of what was heard. */
export const KEYS_WANTED_EVERY_MS = 30_000
