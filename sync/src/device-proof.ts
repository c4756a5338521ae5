/**
 * A PC's signed claim that it is the one registered under its id: made for one listener, the `audience`, and bound to one
 * fresh `challenge`, so that nobody can use it again elsewhere or later.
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
  /** Ed25519, in base64. */
  signature: string
}

/** The PC that was dialled, to which the dialling one proves itself. */
export const hubAudience = (deviceId: string): string => `hub:${deviceId}`
/** The PC that dialled, to which the dialled one answers. */
export const pcAudience = (deviceId: string): string => `pc:${deviceId}`
/** The cloud, asked for one thing: a proof for one purpose opens no other. */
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

/** What the signature covers. */
export const deviceProofText = ({ audience, pharmacyId, deviceId, challenge }: DeviceClaim): string =>
  canonicalJson({ kind: 'corvessa-device-proof', version: 1, audience, pharmacyId, deviceId, challenge })

/** Signs here, or has it signed by whoever holds the key. */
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

/** A fresh text that nobody can have foreseen. */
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

/** What doesn't concern us is refused before any key is looked up. */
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
