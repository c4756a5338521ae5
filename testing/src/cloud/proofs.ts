/*
 * Gives out random challenges and checks the signed proofs that PCs make over them. A proof must
 * carry a challenge from this map that hasn't run out, and must be made for the expected purpose.
 * For a registered PC the caller brings the list of keys, while a new PC is checked against the
 * very key it offers.
 */
import { randomBytes } from 'node:crypto'
import type { Challenge } from '@corvessa/cloud'
import {
  type CloudPurpose,
  cloudAudience,
  ed25519Verifier,
  isDeviceProof,
  type KeyList,
  verifyDeviceProof,
} from '@corvessa/sync'
import { refuse } from './refusal.ts'
import type { CloudWord } from './word.ts'

const CHALLENGE_TTL_MS = 120_000

export type Proofs = ReturnType<typeof openProofs>

/** Each challenge is good for one proof, whether it holds or not. */
export const openProofs = (word: CloudWord) => {
  const issued = new Map<string, number>()

  const check = (proof: unknown, purpose: CloudPurpose, keys: KeyList, pharmacyId?: string): string => {
    const challenge = isDeviceProof(proof) ? proof.challenge : ''
    // An unknown challenge counts as ended at 0, so it is refused in the same way as a late one.
    const expiresAt = issued.get(challenge) ?? 0
    // Deleted before anything below can throw, or a refused proof would leave its challenge open
    // for another try.
    issued.delete(challenge)
    if (expiresAt <= word.now()) refuse(401, 'challengeGone')
    const expected = { audience: cloudAudience(purpose), challenge, ...(pharmacyId !== undefined && { pharmacyId }) }
    const verdict = verifyDeviceProof(proof, expected, keys, ed25519Verifier)
    if (!verdict.ok) refuse(401, verdict.reason)
    return (proof as { deviceId: string }).deviceId
  }

  return {
    challenge: (): Challenge => {
      const challenge = randomBytes(32).toString('base64url')
      const expiresAt = word.now() + CHALLENGE_TTL_MS
      issued.set(challenge, expiresAt)
      return { challenge, audience: 'cloud', expiresAt }
    },

    check,

    /** For a PC that isn't registered yet: it proves to hold the key that it brings. Answers its id. */
    checkNew: (proof: unknown, purpose: CloudPurpose, publicKey: string, pharmacyId: string): string =>
      check(proof, purpose, { keyOf: () => ({ pharmacyId, publicKey, retiredAt: null }) }, pharmacyId),
  }
}
