/**
 * The cloud's signed word on the time. Entries and time answers carry it as a text, the time proof:
 * the id of the cloud's key, the time in milliseconds and the signature, with a "." between them.
 */
import { fields, isTimeProof, NO_TIME_PROOF } from '@corvessa/domain-core/signed'
import { ed25519Verifier, type Verifier } from './ed25519.ts'
import { isTime, signed, type TimeKey } from './statements.ts'

export interface CloudTime {
  t: number
  kid: string
  sig: string
}

/** An answer of the cloud with its proof of the time, and when it was asked and came, by the PC's clock. */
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

/** Every entry that a PC makes while its clock stands on one answer of the cloud carries the same proof. */
const PROVEN_KEPT = 1000

/** What a time proof proves by the keys held now. What isn't proven is asked again: its key may come later. */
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
