/**
 * Entries that come from a file are believed no more than those that another PC sends: each proves itself by its hash, its
 * PC's signature and its place in the chain, and only then joins the log.
 */

import { createHash } from 'node:crypto'
import { nextTurn } from '@corvessa/domain-core'
import type { Entry, EntryLog } from '@corvessa/domain-core/signed'
import { ed25519FrameVerifier, evidenceOf, type KeyList, verifyEntries } from '@corvessa/sync'
import type { RecoveryTally } from '../../shared/backups.ts'
import { failureName } from '../../shared/failure-name.ts'
import { openPace, type Pace } from '../pace.ts'
import { openBackupFile, type Pharmacy } from './backup-file.ts'
import { type Reading, RecoveryRefused } from './reading.ts'

export type TakingStore = Pick<EntryLog, 'heads' | 'read' | 'receive' | 'noteEvidence'>

export interface TakingOptions {
  pharmacyId: string
  store: TakingStore
  /** The keys of the pharmacy's PCs, also of retired ones: what they signed stays signed. */
  keys: KeyList
  /** The corrected time. */
  now(): number
}

export interface Taken extends RecoveryTally {
  /** How many of the added are sales. */
  sales: number
  /** Why not everything was read or kept; undefined when it was. */
  brokenBy: unknown
}

/** How many entries are added to the log at once. A sale has to wait for them. */
const KEPT_AT_ONCE = { least: 10, first: 50, most: 200 }

const hasher = { hash: (text: string) => createHash('sha256').update(text).digest('hex') }

export const take = async (
  reading: Reading,
  { pharmacyId, store, keys, now }: TakingOptions,
  isStopped = () => false,
  progress: (soFar: Taken) => Promise<void> | void = () => {},
): Promise<Taken> => {
  const taken: Taken = { read: 0, added: 0, held: 0, unknown: 0, refused: 0, sales: 0, brokenBy: undefined }
  const pace = openPace(KEPT_AT_ONCE)
  const takeBatch = async (batch: readonly unknown[]) => {
    const verified = await verifyEntries(batch, { pharmacyId, store, hasher, verifier: ed25519FrameVerifier, keys })
    await pace.timed(verified.accepted.length, () => store.receive(verified.accepted))
    return verified
  }
  try {
    for await (const batch of inParts(reading.batches, pace)) {
      if (isStopped()) break
      // Sync may have brought some of it between the check and the keeping: then it is checked anew, once.
      const verified = await takeBatch(batch).catch(() => takeBatch(batch))
      taken.read += batch.length
      taken.added += verified.accepted.length
      taken.held += verified.alreadyHeld.length
      taken.unknown += verified.rejected.filter(({ reason }) => reason === 'unknownDevice').length
      taken.sales += verified.accepted.filter(({ type }) => type === 'sale').length
      await progress(taken)
      await store.noteEvidence(evidenceOf(verified, 'recovery', now()))
      await nextTurn() // a sale goes first
    }
  } catch (error) {
    console.error('writer: a file being brought back broke off', failureName(error))
    taken.brokenBy = error
  }
  taken.refused = taken.read - taken.added - taken.held - taken.unknown
  return taken
}

/** Proves every entry of a backup file, as a PC that has no records yet would. */
export const checkBackup = async (file: string, pharmacy: Pharmacy, keys: KeyList) => {
  const reading = await openBackupFile(file, pharmacy)
  const { pharmacyId } = pharmacy
  const taken = await take(reading, { pharmacyId, store: new ChainCheck(), keys, now: () => 0 })
  if (taken.brokenBy !== undefined) throw new RecoveryRefused('unreadable')
  if (taken.added !== taken.read || taken.read !== reading.total) throw new RecoveryRefused('incomplete')
  return { entries: taken.read, sales: taken.sales }
}

/** A log that keeps no more of each chain than what the next entry must follow. */
class ChainCheck implements TakingStore {
  private readonly newest = new Map<string, Entry>()

  async heads() {
    return [...this.newest.values()].map(({ deviceId, sequence, hash }) => ({ deviceId, sequence, hash }))
  }

  async read(deviceId: string, after: number, limit: number) {
    const entry = this.newest.get(deviceId)
    return entry && entry.sequence === after + 1 && limit > 0 ? [entry] : []
  }

  async receive(entries: readonly Entry[]) {
    for (const entry of entries) this.newest.set(entry.deviceId, entry)
  }

  async noteEvidence() {}
}

async function* inParts(batches: AsyncIterable<readonly unknown[]>, pace: Pace): AsyncGenerator<unknown[]> {
  for await (const batch of batches) {
    for (let at = 0; at < batch.length; ) {
      const part = batch.slice(at, at + pace.amount)
      yield part
      at += part.length
    }
  }
}
