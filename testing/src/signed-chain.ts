import type { Entry } from '@corvessa/domain-core'
import { hashedText } from '@corvessa/sync'
import { OPENING_TIME, type PcKey, PHARMACY, sha256 } from './pharmacy-pc.ts'

/** The entry as its PC signs it. */
export const sealEntry = (entry: Omit<Entry, 'hash' | 'signature'>, key: PcKey): Entry => {
  const hash = sha256.hash(hashedText({ ...entry, hash: '', signature: '' }))
  return { ...entry, hash, signature: key.sign(hash) }
}

/** So many entries of a PC, each signed and following the one before. A change is signed with the rest. */
export const signedChain = (
  deviceId: string,
  key: PcKey,
  entries: number,
  change: (sequence: number) => Partial<Entry> = () => ({}),
): Entry[] => {
  const chain: Entry[] = []
  for (let sequence = 1; sequence <= entries; sequence++) {
    const time = OPENING_TIME + sequence
    const entry = {
      id: `${deviceId}-${sequence}`,
      pharmacyId: PHARMACY.pharmacyId,
      deviceId,
      sequence,
      rawTime: time,
      correctedTime: time,
      order: time,
      timeProof: 'none',
      type: 'packLevelAdded',
      version: 1,
      previousHash: chain.at(-1)?.hash ?? null,
      payload: { productId: 'p', packLevel: { name: `box ${sequence}`, baseUnits: 10 }, by: 'ama' },
    }
    chain.push(sealEntry({ ...entry, ...change(sequence) }, key))
  }
  return chain
}
