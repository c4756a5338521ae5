import type { Entry } from '@corvessa/domain-core'
import { makePcKey, PHARMACY, sealEntry, sha256, signedChain } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { ed25519FrameVerifier } from './ed25519.ts'
import { deviceOfEntryId, evidenceOf, verifyEntries } from './verify-entries.ts'

const key = makePcKey()
const chain = signedChain('d', key, 9)
const resealed = (sequence: number, change: Partial<Entry>) => sealEntry({ ...chain[sequence - 1]!, ...change }, key)
const forged = (sequence: number): Entry => ({ ...chain[sequence - 1]!, signature: chain[0]!.signature })

/** What a PC that holds four entries of the chain makes of these. */
const verify = (received: readonly unknown[]) => {
  const held = chain.slice(0, 4)
  const { deviceId, sequence, hash } = held[3]!
  return verifyEntries(received, {
    pharmacyId: PHARMACY.pharmacyId,
    store: {
      heads: async () => [{ deviceId, sequence, hash }],
      read: async (device, after, limit) => (device === 'd' ? held.slice(after, after + limit) : []),
    },
    hasher: sha256,
    verifier: ed25519FrameVerifier,
    keys: { keyOf: id => (id === 'd' ? { ...PHARMACY, publicKey: key.publicKey, retiredAt: null } : null) },
  })
}

const [, , , , fifth, sixth, seventh] = chain
const stranger = signedChain('x', key, 3)

interface Outcome {
  accepted?: number[]
  alreadyHeld?: number[]
  gap?: boolean
  /** Each with whom it is evidence against, if anyone. */
  rejected?: string[]
}

test.each<[string, unknown[], Outcome]>([
  ['nothing', [], {}],
  ['what follows, in any order', [sixth, fifth], { accepted: [5, 6] }],
  ['one of them twice', [fifth, fifth, sixth], { accepted: [5, 6] }],
  ['what is held', [chain[1], chain[3], fifth], { accepted: [5], alreadyHeld: [2, 4] }],
  ['what lies beyond a gap', [sixth, seventh], { gap: true }],
  ['a good one beside rubbish', [null, fifth, { id: 7 }], { accepted: [5], rejected: ['malformed peer', 'malformed'] }],
  ['another pharmacy', [{ ...fifth, pharmacyId: 'x' }], { rejected: ['wrongPharmacy'] }],
  ['an unknown PC, also beyond a gap', stranger.slice(1), { rejected: ['unknownDevice', 'unknownDevice'] }],
  ['a changed one', [{ ...fifth, type: 'sale' }], { rejected: ['badHash peer'] }],
  [
    'a forged one, and those after it',
    [forged(5), sixth, seventh],
    { rejected: ['badSignature peer', 'brokenChain', 'brokenChain'] },
  ],
  ['one that follows another', [resealed(5, { previousHash: 'x' })], { rejected: ['brokenChain device'] }],
  ['an order that goes back', [resealed(5, { order: 0 })], { rejected: ['brokenChain device'] }],
  ['an order that stands still', [resealed(5, { order: chain[3]!.order })], { accepted: [5] }],
  ['the id of another place', [resealed(5, { id: 'other-3' })], { rejected: ['badId device'] }],
  ['another at a held place', [resealed(2, { version: 9 })], { rejected: ['conflict device'] }],
  ['another just taken', [fifth, resealed(5, { version: 9 })], { accepted: [5], rejected: ['conflict device'] }],
  ['a forged one at a held place', [forged(2)], { rejected: ['conflict peer'] }],
  [
    'lists in lists without end',
    [{ ...fifth, payload: JSON.parse(`{"a":${'['.repeat(100_000)}${']'.repeat(100_000)}}`) }],
    { rejected: ['malformed peer'] },
  ],
  // Both are hashed alike.
  [
    'a number past all numbers in the place of nothing',
    [{ ...resealed(5, { payload: { roles: null } }), payload: JSON.parse('{"roles":1e999}') }],
    { rejected: ['malformed peer'] },
  ],
])(
  'of entries from outside: %s',
  async (_, received, { accepted = [], alreadyHeld = [], gap = false, rejected = [] }) => {
    const verification = await verify(received)
    const against = evidenceOf(verification, 'peer', 5)
    expect({
      accepted: verification.accepted.map(({ sequence }) => sequence),
      alreadyHeld: verification.alreadyHeld.map(({ sequence }) => sequence),
      gap: verification.gap,
      rejected: verification.rejected.map(({ reason, entryId }) => {
        const place = against.findIndex(
          evidence => evidence.reason === reason && (reason === 'malformed' || evidence.entryId === entryId),
        )
        return [
          reason,
          ...against.splice(place === -1 ? against.length : place, 1).map(evidence => evidence.against),
        ].join(' ')
      }),
    }).toEqual({ accepted, alreadyHeld, gap, rejected })
    expect(against).toEqual([])
  },
)

test.each([
  ['a-1', 'a'],
  ['a-b-12', 'a-b'],
  ['a-01', null],
  ['-1', null],
  ['a', null],
])('the PC of entry %s is %s', (id, device) => {
  expect(deviceOfEntryId(id)).toBe(device)
})
