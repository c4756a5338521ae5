/**
 * Proves that a PC is the one registered under its id. The proof is signed for one listener, the `audience`, and for one new
 * `challenge`, so nobody can use it again, there or elsewhere.
 */
import { canonicalJson, fields, type Is, isText } from '@corvessa/domain-core/signed'
import type { Verifier } from './ed25519.ts'
import type { KeyList, KeyRecord } from './verify-entries.ts'

export interface DeviceClaim {
  audience: string
  pharmacyId: string
  deviceId: string
  challenge: string
}

export interface DeviceProof extends DeviceClaim {
  /** An Ed25519 signature, in base64. */
  signature: string
}

/** For the proof of the PC that dials. */
export const hubAudience = (deviceId: string): string => `hub:${deviceId}`
/** For the proof of the PC that was dialled. */
export const pcAudience = (deviceId: string): string => `pc:${deviceId}`
/** For a proof to the cloud, which is good for one purpose only. */
export const cloudAudience = (purpose: CloudPurpose): string => `cloud:${purpose}`

export type CloudPurpose =
  | 'register'
  | 'bundle'
  | 'pairing'
  | 'pairingPickup'
  | 'pairingCancel'
  | 'keys'
  | 'setupApplied'
  | 'update'
  | 'replace'
  | 'sync'

/** The text that is signed. */
export const deviceProofText = ({ audience, pharmacyId, deviceId, challenge }: DeviceClaim): string =>
  canonicalJson({ kind: 'corvessa-device-proof', version: 1, audience, pharmacyId, deviceId, challenge })

/** Signs in this process, or asks the process that has the key. */
export interface ProofSigner {
  sign(text: string): string | Promise<string>
}

export const signDeviceProof = async (signer: ProofSigner, claim: DeviceClaim): Promise<DeviceProof> => {
  const { audience, pharmacyId, deviceId, challenge } = claim
  return { audience, pharmacyId, deviceId, challenge, signature: await signer.sign(deviceProofText(claim)) }
}

const textLike =
  (pattern: RegExp): Is<string> =>
  (value): value is string =>
    isText(value) && pattern.test(value)

const isName = textLike(/^[A-Za-z0-9:_-]{1,128}$/)

/** A random text that nobody can know beforehand. */
export const isChallenge = textLike(/^[A-Za-z0-9_-]{22,128}$/)

export const isDeviceProof = fields<DeviceProof>({
  audience: isName,
  pharmacyId: isName,
  deviceId: isName,
  challenge: isChallenge,
  signature: textLike(/^[A-Za-z0-9+/]{1,256}={0,2}$/),
})

export interface ExpectedProof {
  audience: string
  challenge: string
  pharmacyId?: string
  deviceId?: string
}

export type ProofRefusal = 'malformed' | 'notForUs' | 'wrongPharmacy' | 'unknownDevice' | 'badSignature'

/** A proof for another listener or challenge is refused before its key is looked up. */
export const verifyDeviceProof = (
  proof: unknown,
  expected: ExpectedProof,
  keys: KeyList,
  verifier: Verifier,
): { ok: true; key: KeyRecord } | { ok: false; reason: ProofRefusal } => {
  const refused = (reason: ProofRefusal) => ({ ok: false, reason }) as const
  if (!isDeviceProof(proof)) return refused('malformed')
  const { audience, challenge, pharmacyId = proof.pharmacyId, deviceId = proof.deviceId } = expected
  if (proof.audience !== audience || proof.challenge !== challenge) return refused('notForUs')
  if (proof.pharmacyId !== pharmacyId) return refused('wrongPharmacy')
  if (proof.deviceId !== deviceId) return refused('notForUs')
  const key = keys.keyOf(deviceId)
  if (!key) return refused('unknownDevice')
  if (key.pharmacyId !== pharmacyId) return refused('wrongPharmacy')
  return verifier.verify(key.publicKey, deviceProofText(proof), proof.signature)
    ? { ok: true, key }
    : refused('badSignature')
}
