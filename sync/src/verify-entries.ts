/**
 * Decides which entries from outside are believed. An entry proves itself: its hash covers what it says, its PC's key has
 * signed the hash, and it follows the entry before it. Who passed it on doesn't matter.
 *
 * Each value is either taken, or here already, or refused for a reason, or left for later because entries before it are
 * missing. No value makes the check throw.
 */
import {
  byCodeUnits,
  canonicalJson,
  type Entry,
  type EntryLog,
  type Evidence,
  entryIdOf,
  type Head,
  isEnvelope,
  isRecord,
} from '@corvessa/domain-core/signed'
import type { FrameVerifier } from './ed25519.ts'
import { isId } from './statements.ts'

export const REJECTION_REASONS = [
  'malformed',
  'wrongPharmacy',
  'unknownDevice',
  'badHash',
  'badSignature',
  'brokenChain',
  'conflict',
  'badId',
] as const

export type RejectionReason = (typeof REJECTION_REASONS)[number]

export interface Rejection {
  entryId: string | null
  deviceId: string | null
  sequence: number | null
  reason: RejectionReason
}

export interface Finding extends Rejection {
  /** Whether the PC itself signed the refused entry. If not, the peer that passed it on is to blame. */
  signed: boolean
  /** The hash of the entry that it follows. */
  previousHash: string | null
}

export interface Verification {
  /** Sorted by PC, each entry following the one before. */
  accepted: Entry[]
  alreadyHeld: Entry[]
  /** Whether entries are missing before one that came. */
  gap: boolean
  rejected: Rejection[]
  findings: Finding[]
}

export interface KeyRecord {
  pharmacyId: string
  publicKey: string
  retiredAt: number | null
}

export interface KeyList {
  keyOf(deviceId: string): KeyRecord | null
}

export interface Hasher {
  /** The SHA-256 of the text in UTF-8, as 64 small hex digits. */
  hash(text: string): string
}

export interface VerifyContext {
  pharmacyId: string
  store: Pick<EntryLog, 'heads' | 'read'>
  hasher: Hasher
  verifier: FrameVerifier
  /** Also of retired PCs: what they signed still counts. */
  keys: KeyList
}

/** How many signatures are checked at a time: a person who enters a PIN waits for them. */
const SIGNATURES_AT_ONCE = 200

export const hashedText = (entry: Entry): string => {
  const { id, pharmacyId, deviceId, sequence, rawTime, correctedTime, order, timeProof, type, version } = entry
  const { payload, previousHash } = entry
  const place = { id, pharmacyId, deviceId, sequence, previousHash }
  return canonicalJson({ ...place, rawTime, correctedTime, order, timeProof, type, version, payload })
}

/** Names the entry as it names itself, but leaves out a text that is too long to send back. */
const rejection = (value: unknown, reason: RejectionReason): Rejection => {
  const { id, deviceId, sequence } = isRecord(value) ? value : {}
  return {
    entryId: isId(id) ? id : null,
    deviceId: isId(deviceId) ? deviceId : null,
    sequence: Number.isSafeInteger(sequence) ? (sequence as number) : null,
    reason,
  }
}

export const verifyEntries = async (received: readonly unknown[], context: VerifyContext): Promise<Verification> => {
  const verification: Verification = { accepted: [], alreadyHeld: [], gap: false, rejected: [], findings: [] }
  const ours: Entry[] = []
  for (const value of received) {
    if (!isEnvelope(value)) verification.rejected.push(rejection(value, 'malformed'))
    else if (value.pharmacyId !== context.pharmacyId) verification.rejected.push(rejection(value, 'wrongPharmacy'))
    else ours.push(value)
  }
  if (ours.length === 0) return verification
  const heads = new Map((await context.store.heads()).map(head => [head.deviceId, head]))
  const chains = [...Map.groupBy(ours, ({ deviceId }) => deviceId)].sort(([a], [b]) => byCodeUnits(a, b))
  for (const [deviceId, chain] of chains) {
    chain.sort((a, b) => a.sequence - b.sequence)
    await verifyChain(chain, heads.get(deviceId), context, verification)
  }
  return verification
}

/** Why an entry can't be its PC's own. */
type Flaw = 'badHash' | 'badSignature'

const flawOf = async (entry: Entry, publicKey: string, { hasher, verifier }: VerifyContext): Promise<Flaw | null> => {
  if (hasher.hash(hashedText(entry)) !== entry.hash) return 'badHash'
  return (await verifier.verify(publicKey, entry.hash, entry.signature)) ? null : 'badSignature'
}

/** Checks a PC's entries in their order, beginning after the newest one here. The first that is refused stops the rest. */
const verifyChain = async (
  chain: readonly Entry[],
  head: Head | undefined,
  context: VerifyContext,
  verification: Verification,
): Promise<void> => {
  const { store, keys, pharmacyId } = context
  const { accepted, alreadyHeld, rejected, findings } = verification
  const deviceId = chain[0]!.deviceId
  const stored = head?.sequence ?? 0
  const known = keys.keyOf(deviceId)
  const publicKey = known?.pharmacyId === pharmacyId ? known.publicKey : null

  const storedAt = async (sequence: number): Promise<Entry | undefined> => {
    const [entry] = await store.read(deviceId, sequence - 1, 1)
    return entry?.sequence === sequence ? entry : undefined
  }

  const flaws = new Map<Entry, Promise<Flaw | null>>()
  const flawIn = (entry: Entry, key: string) => {
    const flaw = flaws.get(entry) ?? flawOf(entry, key, context)
    flaws.set(entry, flaw)
    return flaw
  }
  if (publicKey !== null) {
    const following = chainAfter(stored, chain)
    for (let at = 0; at < following.length; at += SIGNATURES_AT_ONCE) {
      await Promise.all(following.slice(at, at + SIGNATURES_AT_ONCE).map(entry => flawIn(entry, publicKey)))
    }
  }

  const taken = new Map<number, Entry>()
  let last: Entry | undefined
  let stoppedBy: RejectionReason | null = null
  const refuse = (entry: Entry, reason: RejectionReason, signed?: boolean) => {
    const refused = rejection(entry, reason)
    rejected.push(refused)
    if (signed !== undefined) findings.push({ ...refused, signed, previousHash: entry.previousHash })
  }

  for (const entry of chain) {
    const { sequence } = entry
    const top = last?.sequence ?? stored
    if (sequence <= top) {
      const held = sequence <= stored ? await storedAt(sequence) : taken.get(sequence)
      if (!held || !isSame(held, entry)) {
        refuse(entry, 'conflict', publicKey !== null && (await flawIn(entry, publicKey)) === null)
      } else if (sequence <= stored) alreadyHeld.push(entry)
    } else if (stoppedBy !== null) {
      refuse(entry, stoppedBy === 'unknownDevice' ? 'unknownDevice' : 'brokenChain')
    } else if (publicKey === null) {
      stoppedBy = 'unknownDevice'
      refuse(entry, stoppedBy)
    } else if (sequence > top + 1) {
      verification.gap = true
    } else {
      last ??= await storedAt(stored)
      const previousHash = last?.hash ?? head?.hash ?? null
      const reason = (await flawIn(entry, publicKey)) ?? misplacement(entry, previousHash, last?.order)
      if (reason === null) {
        accepted.push(entry)
        taken.set(sequence, entry)
        last = entry
      } else {
        stoppedBy = reason
        refuse(entry, reason, reason === 'brokenChain' || reason === 'badId')
      }
    }
  }
}

/** The entries that follow without a gap. */
const chainAfter = (sequence: number, chain: readonly Entry[]): Entry[] => {
  const following: Entry[] = []
  for (const entry of chain) if (entry.sequence === sequence + following.length + 1) following.push(entry)
  return following
}

const isSame = (a: Entry, b: Entry): boolean => a.id === b.id && a.hash === b.hash && a.signature === b.signature

/** What is wrong with an entry that its PC did sign. */
const misplacement = (
  entry: Entry,
  previousHash: string | null,
  previousOrder = Number.MIN_SAFE_INTEGER,
): 'brokenChain' | 'badId' | null => {
  if (entry.previousHash !== previousHash) return 'brokenChain'
  if (entry.id !== entryIdOf(entry.deviceId, entry.sequence)) return 'badId'
  return entry.order < previousOrder ? 'brokenChain' : null
}

const ENTRY_ID = /^(.+)-(0|[1-9][0-9]*)$/s

/** The PC in an entry's id; null when the text is no such id. */
export const deviceOfEntryId = (id: string): string | null => ENTRY_ID.exec(id)?.[1] ?? null

/**
 * The evidence to store: against PCs that signed a refused entry, and against the peer that passed on one that nobody
 * signed.
 */
export const evidenceOf = ({ findings, rejected }: Verification, from: string, at: number): Evidence[] => {
  const evidence = findings.flatMap(({ deviceId, reason, entryId, sequence, signed }): Evidence[] => {
    if (deviceId === null || reason === 'malformed' || reason === 'wrongPharmacy' || reason === 'unknownDevice')
      return []
    const otherDeviceId = reason === 'badId' && entryId !== null ? deviceOfEntryId(entryId) : null
    return [{ against: signed ? 'device' : 'peer', deviceId, reason, entryId, sequence, otherDeviceId, from, at }]
  })
  if (rejected.some(({ reason }) => reason === 'malformed')) {
    const nothing = { deviceId: null, entryId: null, sequence: null, otherDeviceId: null }
    evidence.push({ ...nothing, against: 'peer', reason: 'malformed', from, at })
  }
  return evidence
}
