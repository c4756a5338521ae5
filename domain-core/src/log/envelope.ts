import { holdsUnrecordable, isPlainId, isRecord, isWholeNumber, NO_TIME_PROOF } from '../vocabulary/checks.ts'
import type { Entry } from './entry.ts'

type Fits = (value: unknown) => boolean

const SIGNATURE_BASE64 = '[A-Za-z0-9+/]{85}[AQgw]=='
const SIGNATURE = new RegExp(`^${SIGNATURE_BASE64}$`)
/** The id of the cloud's key, the time, and the signature of both, with "." between them. */
const TIME_PROOF = new RegExp(`^[A-Za-z0-9_-]{1,32}\\.([1-9][0-9]{0,15})\\.${SIGNATURE_BASE64}$`)
const HASH_MAX = 1000

/** Whether the text has the form of a time proof. Its signature is checked elsewhere. */
export const isTimeProof: Fits = value =>
  value === NO_TIME_PROOF ||
  (typeof value === 'string' && Number.isSafeInteger(Number(TIME_PROOF.exec(value)?.[1] ?? Number.NaN)))

/** Whether the value has the form of an Ed25519 signature. */
export const isSignature = (value: unknown): value is string => typeof value === 'string' && SIGNATURE.test(value)
const isHash: Fits = value => typeof value === 'string' && value.length >= 1 && value.length <= HASH_MAX

/**
 * The form that each member of an entry from outside must have. It is checked before hash and signature.
 *
 * Sync checks entries by the same rules as the log. An entry that sync let pass and the log refused would be sent again for
 * ever, and its PC's chain would stand still.
 */
const members: { readonly [Member in keyof Entry]: Fits } = {
  id: isPlainId,
  pharmacyId: isPlainId,
  deviceId: isPlainId,
  sequence: value => isWholeNumber(value, 1),
  rawTime: Number.isSafeInteger,
  correctedTime: Number.isSafeInteger,
  order: Number.isSafeInteger,
  timeProof: isTimeProof,
  type: isPlainId,
  version: value => isWholeNumber(value, 0),
  payload: value => isRecord(value) && !holdsUnrecordable(value),
  previousHash: value => value === null || isHash(value),
  hash: isHash,
  signature: isSignature,
}

const checks = Object.entries(members)

/** The first member without its form. */
export const malformedMember = (value: Readonly<Record<string, unknown>>): string | undefined =>
  checks.find(([member, fits]) => !fits(value[member]))?.[0]

export const isEnvelope = (value: unknown): value is Entry => isRecord(value) && malformedMember(value) === undefined
