/**
 * A new PC joins a pharmacy by a code: the PC asks for it and shows it, the owner approves it on their phone, and the PC
 * then picks up what sets it up.
 */
import type { DeviceProof } from '@corvessa/sync'

/** Stands for the pharmacy's id in the proofs of a PC that has no pharmacy yet. */
export const PAIRING_PHARMACY = 'pairing'

/** Without characters that people mix up: I, L and O, 0 and 1. */
export const PAIRING_CODE_ALPHABET = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789'
export const PAIRING_CODE_LENGTH = 8
export const PAIRING_CODE = new RegExp(`^[${PAIRING_CODE_ALPHABET}]{${PAIRING_CODE_LENGTH}}$`)

/** How long a code can be approved. */
export const PAIRING_CODE_TTL_MS = 600_000
/** How long the cloud keeps what an approved PC is to pick up. */
export const PAIRING_PICKUP_MS = 86_400_000

export interface AskPairingCode {
  /** The PC's new key: SPKI DER in base64. */
  publicKey: string
  /** For "pairing", with the device id that the PC chose for itself. */
  proof: DeviceProof
}

export interface PairingCode {
  code: string
  expiresAt: number
}

export type PairingStatus = { state: 'waiting'; expiresAt: number } | { state: 'approved' }

export type PairingCancelled = Record<string, never>

/** What the owner sends to approve a code, from outside of this program. */
export interface ApprovePc {
  /** As typed: spaces, dashes and small letters too. At most 64 characters. */
  code: string
  /** What to call the PC. */
  name?: string | null
}
