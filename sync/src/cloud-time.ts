/**
 * The time, signed by the cloud. Entries and time answers carry it as a text, the time proof: the id of the cloud's key, the
 * time in milliseconds and the signature, with "." between them.
 */
import { fields, isTimeProof, NO_TIME_PROOF } from '@corvessa/domain-core/signed'
import { ed25519Verifier, type Verifier } from './ed25519.ts'
import { isTime, signed, type TimeKey } from './statements.ts'

export interface CloudTime {
  t: number
  kid: string
  sig: string
}

/** An answer of the cloud with its time proof, and by this PC's clock when it was asked for and when it came. */
export interface CloudTimeSample {
  proof: string
  sentAt: number
  receivedAt: number
}

export const isCloudTime = fields<CloudTime>({ t: isTime, ...signed })

export const cloudTimeText = ({ kid, t }: Omit<CloudTime, 'sig'>): string => `corvessa-cloud-time/1\n${kid}\n${t}`

export const encodeTimeProof = ({ kid, t, sig }: CloudTime): string => `${kid}.${t}.${sig}`

export const parseTimeProof = (proof: string): CloudTime | null => {
  if (proof === NO_TIME_PROOF || !isTimeProof(proof)) return null
  const [kid = '', t, sig = ''] = proof.split('.')
  return { t: Number(t), kid, sig }
}

export const signedBy = ({ publicKey }: TimeKey, time: CloudTime, { verify }: Verifier = ed25519Verifier): boolean =>
  verify(publicKey, cloudTimeText(time), time.sig)

export const verifyCloudTime = (time: CloudTime, timeKeys: readonly TimeKey[], verifier: Verifier): boolean => {
  const key = timeKeys.find(({ kid }) => kid === time.kid)
  return key !== undefined && signedBy(key, time, verifier)
}

/** Results are kept: many entries in a row carry the same time proof. */
const PROVEN_KEPT = 1000

/** Checks a time proof by the keys that are known now. Failures aren't kept, since the right key may come later. */
export const cloudTimeChecker = (timeKeys: () => readonly TimeKey[]) => {
  const proven = new Map<string, number>()
  return (proof: string): number | null => {
    const known = proven.get(proof)
    if (known !== undefined) return known
    const time = parseTimeProof(proof)
    if (!time || !verifyCloudTime(time, timeKeys(), ed25519Verifier)) return null
    if (proven.size >= PROVEN_KEPT) proven.clear()
    proven.set(proof, time.t)
    return time.t
  }
}
