/*
 * Brings a new PC into a pharmacy by a short code. The PC asks for a code with a proof of its key,
 * an owner's approval of that code registers the PC, and the PC then picks up its bundle with a
 * second proof. One map holds the asking PCs by device id, another leads from a code to its
 * device, and both are needed to approve. What has run out is refused when it is looked up, not
 * removed by a timer.
 */
import { randomInt } from 'node:crypto'
import {
  type DeviceBundle,
  type OwnerPc,
  PAIRING_CODE_ALPHABET,
  PAIRING_CODE_LENGTH,
  PAIRING_CODE_TTL_MS,
  PAIRING_PHARMACY,
  PAIRING_PICKUP_MS,
  type PairingCancelled,
  type PairingCode,
  type PairingStatus,
} from '@corvessa/cloud'
import type { Pharmacy } from './accounts.ts'
import type { Proofs } from './proofs.ts'
import { refuse } from './refusal.ts'
import type { RegisteredPc, RegisteredPcs } from './registered-pcs.ts'
import type { CloudWord } from './word.ts'

interface AskingPc {
  publicKey: string
  /** Until when its newest code can be approved. */
  expiresAt: number
  /**
   * Once this is set, `expiresAt` no longer decides: the time for the pickup runs from `at`.
   */
  approved: { pharmacy: Pharmacy; pc: RegisteredPc; at: number } | null
}

export interface PairingOptions {
  word: CloudWord
  proofs: Proofs
  pcs: RegisteredPcs
}

const newCode = (): string =>
  Array.from(
    { length: PAIRING_CODE_LENGTH },
    () => PAIRING_CODE_ALPHABET[randomInt(PAIRING_CODE_ALPHABET.length)],
  ).join('')

/** A PC shows a code, and joins the pharmacy whose owner approves it. */
export const openPairing = ({ word, proofs, pcs }: PairingOptions) => {
  const asking = new Map<string, AskingPc>()
  const codes = new Map<string, { deviceId: string; expiresAt: number }>()

  const find = (deviceId: string): AskingPc => {
    const pc = asking.get(deviceId) ?? refuse(404, 'unknownCode')
    const until = pc.approved ? pc.approved.at + PAIRING_PICKUP_MS : pc.expiresAt
    return until > word.now() ? pc : refuse(404, 'unknownCode')
  }

  const proven = (proof: unknown, purpose: 'pairingCancel' | 'pairingPickup'): [string, AskingPc] => {
    // The id is only a claim at this point. It finds the key that the PC brought when it asked for
    // a code, and the proof is then checked against that key.
    const claimed = String((proof as { deviceId?: unknown } | null)?.deviceId)
    const pc = find(claimed)
    return [proofs.checkNew(proof, purpose, pc.publicKey, PAIRING_PHARMACY), pc]
  }

  return {
    /** Gives a PC a new code. If an earlier one was approved, that still counts. */
    askCode: ({ publicKey, proof }: Record<string, unknown>): PairingCode => {
      const deviceId = proofs.checkNew(proof, 'pairing', String(publicKey), PAIRING_PHARMACY)
      const known = asking.get(deviceId)
      // This also holds for a PC whose code has run out, since it stays in the map until it
      // cancels.
      if (known && known.publicKey !== publicKey) refuse(409, 'idTaken')
      const code = newCode()
      const expiresAt = word.now() + PAIRING_CODE_TTL_MS
      asking.set(deviceId, { publicKey: String(publicKey), approved: known?.approved ?? null, expiresAt })
      // An earlier code of this PC stays valid until its own end, and leads to the same PC.
      codes.set(code, { deviceId, expiresAt })
      return { code, expiresAt }
    },

    status: ({ deviceId }: Record<string, unknown>): PairingStatus => {
      const { approved, expiresAt } = find(String(deviceId))
      return approved ? { state: 'approved' } : { state: 'waiting', expiresAt }
    },

    cancel: (proof: unknown): PairingCancelled => {
      const [deviceId, { approved }] = proven(proof, 'pairingCancel')
      if (approved) refuse(409, 'approved')
      asking.delete(deviceId)
      // Removes the earlier codes of this PC as well as its newest. Deleting from a Map while
      // going through it is allowed.
      for (const [code, asked] of codes) if (asked.deviceId === deviceId) codes.delete(code)
      return {}
    },

    /** Gives an approved PC what sets it up. It may ask again, since the answer may get lost. */
    pickUp: (proof: unknown): DeviceBundle => {
      const [, { approved }] = proven(proof, 'pairingPickup')
      if (!approved) return refuse(409, 'notApproved')
      const { pharmacy, pc } = approved
      // Looked at on every pickup, since a PC can be retired after its approval.
      if (pc.retirement) refuse(410, 'retired', { retirement: pc.retirement })
      pc.awaitingPickup = false
      pc.lastSeenAt = word.now()
      return pcs.bundleOf(pharmacy, pc)
    },

    /** What an owner does on their phone: takes the PC that shows this code into the pharmacy. */
    approve: (typed: string, pharmacy: Pharmacy, name: string | null = null): OwnerPc => {
      // Case, spaces and dashes don't count: `ab-c d` becomes `ABCD`.
      const code = typed.toUpperCase().replace(/[\s-]/g, '')
      const { deviceId, expiresAt } = codes.get(code) ?? refuse(404, 'unknownCode')
      const asked = asking.get(deviceId)
      // The end that counts here is that of the typed code, not that of the PC's newest one.
      if (!asked || expiresAt <= word.now()) return refuse(404, 'unknownCode')
      if (asked.approved) return refuse(409, 'approved')
      // The PC is marked as approved only after this, so if registering throws, the code can still
      // be tried again.
      const pc = pcs.register(pharmacy, { deviceId, publicKey: asked.publicKey, awaitingPickup: true, name })
      asked.approved = { pharmacy, pc, at: word.now() }
      return pcs.ownerPcOf(pharmacy, pc)
    },
  }
}
