import type { Entry } from '@corvessa/domain-core'
import {
  type Chance,
  chanceOf,
  changed,
  keysOf,
  makePcKey,
  openPc,
  openSync,
  PHARMACY,
  sealEntry,
  signedChain,
  syncThroughPipe,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

const MESSAGES = 10_000

const thief = makePcKey()
const stolen = makePcKey()
const chain = signedChain('d', stolen, 8)
const held = chain.slice(0, 5)
const later = signedChain('d', thief, 8).slice(5)

/** Everything that a peer may say, of which nothing is to be taken in. */
const frames: ((chance: Chance) => unknown[])[] = [
  // Forged: what follows is signed by another, or says something else than was signed.
  () => later,
  () => [{ ...chain[5]!, previousHash: held[4]!.hash, type: 'sale' }],
  () => [{ ...chain[5]!, signature: chain[6]!.signature }],
  () => [{ ...chain[1]!, signature: chain[6]!.signature }],
  // Replayed.
  chance => chance.shuffled(held),
  () => [chain[7]!],
  // Forked: the PC's own key is in a stranger's hands.
  chance => [sealEntry({ ...chance.pick(held), version: 2 + chance.below(5) }, stolen)],
  () => [sealEntry({ ...chain[5]!, previousHash: 'x' }, stolen)],
  () => [sealEntry({ ...chain[5]!, id: 'other-6' }, stolen)],
  () => [sealEntry({ ...chain[5]!, order: 0 }, stolen)],
  // Of nobody, and of another pharmacy.
  chance => signedChain(chance.id(), thief, 3),
  () => signedChain('d', stolen, 6, () => ({ pharmacyId: 'another' })),
  // Oversized.
  () => Array.from({ length: 201 }, () => held[0]),
  () => [{ ...chain[5]!, payload: { text: 'x'.repeat(100_000) } }],
  // Mangled.
  chance => [changed(chance.pick([...held, ...later]), chance)],
]

const messageOf = (chance: Chance, now: number): string => {
  const places = () => [[chance.pick(['d', 'a', 'x']), chance.below(12)]]
  const rejections = [{ entryId: null, deviceId: 'd', sequence: chance.below(9), reason: 'conflict' }]
  const message = chance.pick<() => object>([
    ...frames.map(frame => () => ({ kind: 'entries', entries: frame(chance) })),
    () => ({ kind: 'heads', heads: places(), tops: [['d', 'x']], keys: chance.below(2) === 0 }),
    () => ({ kind: 'ack', heads: places() }),
    () => ({ kind: 'rejected', rejections }),
    () => ({ kind: 'reports', reports: [['d', 99, now, thief.sign('x')]] }),
    () => ({
      kind: 'cloudHeld',
      held: { pharmacyId: PHARMACY.pharmacyId, heads: [], t: 1, kid: 'k', sig: thief.sign('') },
    }),
  ])()
  const text = JSON.stringify(chance.below(20) === 0 ? changed(message, chance) : message)
  return chance.below(50) === 0 ? text.slice(chance.below(text.length)) : text
}

test(`${MESSAGES} messages of a hostile peer bring in nothing, stop nobody, and leave evidence`, async () => {
  const chance = chanceOf(20)
  const [here, friend] = [await openPc('a'), await openPc('b')]
  const keys = keysOf([here, friend])
  keys.add('d', stolen.publicKey)
  await here.core.log.receive(held)
  const [pc, other] = [openSync(here, keys), openSync(friend, keys)]
  const record = () =>
    here.write((_, add) =>
      add('packLevelAdded', { productId: 'p', packLevel: { name: 'box', baseUnits: 2 }, by: 'ama' }),
    )

  const hello = { kind: 'hello', protocol: 11, pharmacyId: PHARMACY.pharmacyId, node: 'hostile', heads: [] }
  let isOpen = false
  const connect = () => {
    isOpen = true
    const close = () => {
      isOpen = false
    }
    const session = pc.node.open({ send: () => {}, close }, { node: 'hostile' })
    void session.receive(JSON.stringify(hello))
    return session
  }
  let session = connect()
  for (let message = 1; message <= MESSAGES; message++) {
    if (!isOpen) session = connect()
    const handled = session.receive(messageOf(chance, here.clock.now))
    if (chance.below(10) === 0) await handled
    if (message % 1000 > 0) continue
    await record()
    await syncThroughPipe([pc, other], chance)
    expect(await friend.core.log.heads()).toEqual(await here.core.log.heads())
  }
  await pc.node.idle()

  expect(pc.node.failures).toEqual([])
  const log: Entry[] = await here.core.log.read('d', 0, 100)
  expect(log).toEqual(held)
  expect((await here.core.log.heads()).map(({ sequence }) => sequence).sort()).toEqual([10, 5].sort())
  const evidence = await here.core.log.evidence()
  expect(evidence.map(({ against, reason, from }) => `${against} ${reason} ${from}`)).toEqual([
    ...['badId', 'brokenChain', 'conflict'].map(reason => `device ${reason} hostile`),
    ...['badHash', 'badSignature', 'conflict', 'forgedReport', 'malformed'].map(reason => `peer ${reason} hostile`),
  ])
  await here.close()
  await friend.close()
})
