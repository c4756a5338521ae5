import type { Entry } from '@corvessa/domain-core'
import { hashedText } from '@corvessa/sync'
import { newSigner, sha256 } from './demo-peer.ts'

const NEWER_PC = 'kc-newer'
const MINUTE_MS = 60_000

interface Made {
  type: string
  version: number
  payload: unknown
  /** How far its clock had been put back, in milliseconds. */
  back?: number
}

/** The entries of a PC that runs a newer build, a minute apart. Nobody has the key that signed them. */
export const newerPcEntries = (pharmacyId: string, at: number, made: readonly Made[]): Entry[] => {
  const { sign } = newSigner()
  const entries: Entry[] = []
  for (const [place, { type, version, payload, back = 0 }] of made.entries()) {
    const before = entries.at(-1)
    const time = at + place * MINUTE_MS - back
    const sequence = place + 1
    const unsigned = {
      id: `${NEWER_PC}-${sequence}`,
      pharmacyId,
      deviceId: NEWER_PC,
      sequence,
      rawTime: time,
      correctedTime: time,
      order: before ? Math.max(time, before.order + 1) : time,
      timeProof: 'none',
      type,
      version,
      payload,
      previousHash: before?.hash ?? null,
    }
    const hash = sha256(hashedText({ ...unsigned, hash: '', signature: '' }))
    entries.push({ ...unsigned, hash, signature: sign(hash) })
  }
  return entries
}
