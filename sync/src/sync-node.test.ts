import type { Entry } from '@corvessa/domain-core'
import {
  ANY_SIGNATURE,
  chanceOf,
  keysOf,
  makePcKey,
  openPc,
  openSync,
  PHARMACY,
  type PharmacyPc,
  signedChain,
  syncThroughPipe,
} from '@corvessa/testing'
import { afterEach, describe, expect, test } from 'vitest'
import type { ProvenPeer, SyncConnection } from './peer.ts'
import { type CloseReason, encodeMessage, type MessageKind, type MessageOf, type SyncMessage } from './protocol.ts'
import type { SyncNodeOptions } from './sync-node.ts'

const opened: PharmacyPc[] = []
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

/** A PC, with another one's chain in its log, in a session with a peer that says what the test says. */
const openWithPeer = async ({
  entries = 0,
  change,
  limit,
  proven = { node: 'peer' },
  more,
}: {
  entries?: number
  change?: (sequence: number) => Partial<Entry>
  limit?: SyncConnection['limit']
  proven?: ProvenPeer
  more?: (pc: PharmacyPc) => Partial<SyncNodeOptions>
} = {}) => {
  const pc = await openPc('a')
  opened.push(pc)
  const key = makePcKey()
  const keys = keysOf([pc])
  keys.add('d', key.publicKey)
  const chain = signedChain('d', key, entries, change)
  await pc.core.log.receive(chain)
  const { node, timers } = openSync(pc, keys, more?.(pc))
  const sent: SyncMessage[] = []
  const closed: CloseReason[] = []
  const connection: SyncConnection = {
    send: text => void sent.push(JSON.parse(text)),
    close: reason => void closed.push(reason),
    ...(limit && { limit }),
  }
  const session = node.open(connection, proven)
  await session.opened
  const say = async (...messages: SyncMessage[]) => {
    for (const message of messages) await session.receive(encodeMessage(message))
    await node.idle()
  }
  /** What it was sent of a kind since this was last asked. */
  const heard = <Kind extends MessageKind>(kind: Kind): MessageOf<Kind>[] => {
    const some = sent.filter((message): message is SyncMessage & MessageOf<Kind> => message.kind === kind)
    sent.splice(0, sent.length, ...sent.filter(message => message.kind !== kind))
    return some
  }
  const frames = () => heard('entries').map(message => message.entries.map(entry => (entry as Entry).sequence))
  return { pc, node, timers, keys, key, chain, session, say, heard, frames, sent, closed }
}

const hello = (change: Partial<MessageOf<'hello'>> = {}): MessageOf<'hello'> => ({
  kind: 'hello',
  protocol: 10,
  protocols: [10, 11],
  pharmacyId: PHARMACY.pharmacyId,
  node: 'peer',
  heads: [],
  capabilities: ['timeAsk', 'cloudHeld', 'ownerMarks'],
  ...change,
})
const heads = (sequence: number, more: Partial<MessageOf<'heads'>> = {}): SyncMessage => ({
  kind: 'heads',
  heads: [['d', sequence]],
  ...more,
})
const ack = (sequence: number, device = 'd'): SyncMessage => ({ kind: 'ack', heads: [[device, sequence]] })
const rejected = (sequence: number): SyncMessage => ({
  kind: 'rejected',
  rejections: [{ entryId: `d-${sequence}`, deviceId: 'd', sequence, reason: 'unknownDevice' }],
})

describe('what a peer is sent', () => {
  const oneByOne = { more: () => ({ batchSize: 1 }) }

  test('eight frames without an answer, and one more for each that is answered', async () => {
    const { say, frames } = await openWithPeer({ entries: 12, ...oneByOne })
    expect(frames()).toEqual([])
    await say(hello())
    expect(frames()).toEqual([1, 2, 3, 4, 5, 6, 7, 8].map(sequence => [sequence]))
    await say(ack(8, 'x'))
    expect(frames()).toEqual([])
    await say(ack(2))
    expect(frames()).toEqual([[9], [10]])
  })

  test('how much the PCs have recorded, and then that', async () => {
    const { say, sent, node } = await openWithPeer({ entries: 3 })
    await node.report()
    await say(hello())
    expect(sent.map(({ kind }) => kind)).toEqual(['hello', 'reports', 'entries'])
  })

  test('what is in flight again when it asks, at most once a second', async () => {
    const { say, frames, timers, node } = await openWithPeer({ entries: 3 })
    await say(hello())
    expect(frames()).toEqual([[1, 2, 3]])
    await say(heads(1))
    expect(frames()).toEqual([[2, 3]])
    timers.pass(400)
    await say(heads(1), heads(1))
    expect(frames()).toEqual([])
    timers.pass(600)
    await node.idle()
    expect(frames()).toEqual([[2, 3]])
    await say(hello(), rejected(1), heads(0, { keys: true }))
    expect(frames()).toEqual([])
    timers.pass(1000)
    await node.idle()
    expect(frames()).toEqual([[1, 2, 3]])
  })

  test('nothing more of a chain that it refuses, until it knows more keys', async () => {
    const { say, frames, node, pc, key, chain } = await openWithPeer({ entries: 3, ...oneByOne })
    await say(hello(), ack(1), rejected(9), rejected(2))
    expect(frames()).toEqual([[1], [2], [3]])
    expect(node.refusedByPeers).toMatchObject([{ sequence: 2, from: 'peer' }])
    await pc.core.log.receive(signedChain('d', key, 4).slice(chain.length))
    await node.changed()
    await say(heads(1))
    expect(frames()).toEqual([])
    await say(heads(1, { keys: true }))
    expect(frames()).toEqual([[2], [3], [4]])
  })

  const long = (sequence: number): Partial<Entry> => ({ payload: { text: 'é'.repeat(sequence === 4 ? 2000 : 500) } })

  test.each<[string, SyncConnection['limit'], number, number[][], number[]]>([
    ['as many as a frame holds', {}, 2500, [[1, 2], [3], [4], [5, 6]], []],
    ['a long one alone', {}, 10, [[1], [2], [3], [4], [5], [6]], []],
    ['none that the connection cannot carry', { chars: 2500 }, 10_000, [[1, 2], [3]], [4]],
    ['bytes count too', { bytes: 2600 }, 10_000, [[1], [2], [3]], [4]],
  ])('entries of any length: %s', async (_, limit, maxFrameChars, expected, tooLarge) => {
    const { say, frames, node } = await openWithPeer({
      entries: 6,
      change: long,
      limit,
      more: () => ({ maxFrameChars }),
    })
    await say(hello())
    expect(frames()).toEqual(expected)
    expect(node.tooLarge.map(({ sequence }) => sequence)).toEqual(tooLarge)
  })

  test('long entries that are read few at a time', async () => {
    let mostRead = 0
    const { say, frames } = await openWithPeer({
      entries: 20,
      change: long,
      more: ({ core }) => ({
        maxFrameChars: 1000,
        store: {
          ...core.log,
          read: async (...place) => {
            const read = await core.log.read(...place)
            mostRead = Math.max(mostRead, read.length)
            return read
          },
        },
      }),
    })
    await say(hello())
    expect(frames()).toHaveLength(8)
    expect(mostRead).toBe(2)
  })

  test('its own chain first, and the others side by side', async () => {
    const { pc, say, heard, keys } = await openWithPeer({ entries: 3, ...oneByOne })
    for (const device of ['peer', 'z']) {
      const key = makePcKey()
      keys.add(device, key.publicKey)
      await pc.core.log.receive(signedChain(device, key, 2))
    }
    await say(hello())
    const ids = heard('entries').map(({ entries }) => (entries[0] as Entry).id)
    expect(ids).toEqual(['peer-1', 'peer-2', 'd-1', 'd-2', 'z-1', 'z-2', 'd-3'])
  })
})

test.each<[string, CloseReason, string, ProvenPeer?]>([
  ['speaks before its hello', 'malformed', encodeMessage(heads(0))],
  ['says nothing that can be read', 'malformed', '{}'],
  ['speaks another version', 'protocol', encodeMessage(hello({ protocols: [12, 13] }))],
  ['is of another pharmacy', 'wrongPharmacy', encodeMessage(hello({ pharmacyId: 'x' }))],
  ['is not who it says', 'notThePeer', encodeMessage(hello({ node: 'cloud' }))],
])('a peer that %s is cut off', async (_, reason, text) => {
  const { session, closed, node } = await openWithPeer()
  await session.receive(text)
  expect(closed).toEqual([reason])
  await node.idle()
  expect(node.connectedPeers()).toEqual([])
})

test('what a peer sends beside rubbish is taken, and answered, before it is cut off', async () => {
  const { say, sent, closed, pc, key } = await openWithPeer()
  await say(hello())
  sent.length = 0
  await say({ kind: 'entries', entries: [null, ...signedChain('d', key, 2)] })
  expect(sent.map(({ kind }) => kind)).toEqual(['rejected', 'ack'])
  expect(closed).toEqual(['malformed'])
  expect(await pc.core.log.heads()).toMatchObject([{ deviceId: 'd', sequence: 2 }])
  expect(await pc.core.log.evidence()).toMatchObject([{ against: 'peer', reason: 'malformed', from: 'peer' }])
})

test("a peer's flood ends its session, and keeps back nothing that this PC does", async () => {
  const { session, closed, node, say } = await openWithPeer()
  await say(hello())
  const handled: string[] = []
  const flood = Array.from({ length: 64 }, () =>
    session.receive(encodeMessage(heads(0))).then(() => handled.push('peer')),
  )
  const own = node.changed().then(() => handled.push('own'))
  expect(node.merging).toBe(true)
  await own
  expect(handled.length).toBeLessThan(4)
  await Promise.all(flood)
  expect(closed).toEqual([])
  const more = Array.from({ length: 65 }, () => session.receive(encodeMessage(heads(0))))
  await Promise.all(more)
  expect(closed).toEqual(['flood'])
})

test('what this PC fails to store is asked for again, after longer and longer waits', async () => {
  let fails = true
  const { say, heard, node, timers, pc, key } = await openWithPeer({
    more: ({ core }) => ({
      store: {
        ...core.log,
        receive: async entries => (fails ? Promise.reject(new Error('The disk is full.')) : core.log.receive(entries)),
      },
    }),
  })
  const [first, ...later] = signedChain('d', key, 3)
  const entries: SyncMessage = { kind: 'entries', entries: [first] }
  await say(hello())
  heard('heads')
  // What was sent right after it comes before anything can be done.
  for (let time = 0; time < 8; time++) await say(entries, { kind: 'entries', entries: later })
  expect(node.failures.map(({ retryIn }) => retryIn / 1000)).toEqual([1, 2, 4, 8, 16, 32, 60, 60])
  expect([...heard('ack'), ...heard('heads')]).toEqual([])
  fails = false
  timers.pass(60_000)
  await node.idle()
  expect(heard('heads')).toMatchObject([{ heads: [] }])
  await say(entries)
  expect(heard('ack')).toEqual([ack(1)])
  expect(await pc.core.log.heads()).toHaveLength(1)
})

test('an entry that this PC cannot read keeps back only those behind it', async () => {
  const { say, heard, pc } = await openWithPeer({
    entries: 9,
    more: ({ core: { log } }) => ({
      store: {
        ...log,
        read: async (device, after, limit) => {
          if (device === 'd' && after < 6 && after + limit >= 6) throw new Error('The disk is damaged.')
          return log.read(device, after, limit)
        },
      },
    }),
  })
  await pc.core.recordGivenName('Front')
  await say(hello())
  const sent = heard('entries').flatMap(({ entries }) => entries as Entry[])
  expect(sent.map(({ deviceId, sequence }) => `${deviceId} ${sequence}`).sort()).toEqual([
    `${pc.core.device.id} 1`,
    ...[1, 2, 3, 4, 5].map(sequence => `d ${sequence}`),
  ])
})

test('evidence that cannot be kept now is kept later, and the session goes on', async () => {
  let fails = true
  const { say, heard, node, timers, pc, key } = await openWithPeer({
    more: ({ core }) => ({
      store: {
        ...core.log,
        noteEvidence: async items =>
          fails ? Promise.reject(new Error('The disk is full.')) : core.log.noteEvidence(items),
      },
    }),
  })
  const [first, second] = signedChain('d', key, 2)
  await say(hello(), { kind: 'entries', entries: [first, { ...second, type: 'sale' }] })
  expect(heard('ack')).toEqual([ack(1)])
  expect(node.failures).toMatchObject([{ own: true, peer: null, retryIn: 1000 }])
  fails = false
  timers.pass(1000)
  await node.idle()
  expect(await pc.core.log.evidence()).toMatchObject([{ reason: 'badHash', count: 1 }])
})

test('entries of an unknown PC come once its key is known', async () => {
  const { say, heard, node, keys } = await openWithPeer()
  const key = makePcKey()
  const entries: SyncMessage = { kind: 'entries', entries: signedChain('new', key, 1) }
  await say(hello(), entries)
  expect(heard('rejected')).toMatchObject([{ rejections: [{ reason: 'unknownDevice' }] }])
  keys.add('new', key.publicKey)
  await node.keysChanged()
  expect(heard('heads')).toMatchObject([{ keys: true }])
  await say(entries)
  expect(heard('ack')).toEqual([ack(1, 'new')])
})

test('the time is asked and told, once a second at most; an answer to another question is none', async () => {
  let now = 0
  const answers: unknown[] = []
  const time: SyncNodeOptions['time'] = {
    answer: () => ({ at: 5, proof: null }),
    monotonic: () => now,
    heard: (...answer) => void answers.push(answer),
  }
  const { say, heard, node } = await openWithPeer({ more: () => ({ time }) })
  expect(node.askTime('peer')).toBe(false)
  await say(hello(), { kind: 'timeAsk', n: 1 }, { kind: 'timeAsk', n: 2 })
  expect(heard('time')).toEqual([{ kind: 'time', n: 1, at: 5 }])
  expect([node.askTime('peer'), node.askTime('peer')]).toEqual([true, true])
  now = 30
  await say({ kind: 'time', n: 1, at: 7 }, { kind: 'time', n: 2, at: 8 }, { kind: 'time', n: 2, at: 9 })
  expect(answers).toEqual([['peer', { at: 8, proof: null }, 0, 30]])
})

test.each([
  [{ node: 'cloud', ownerMarks: true }, 1],
  [{ node: 'cloud' }, 0],
])("owners' marks from %j are heard %d times", async (proven, times) => {
  let heard = 0
  const ownerMarks = {
    heard: async () => {
      heard++
    },
  }
  const { say } = await openWithPeer({ proven, more: () => ({ ownerMarks }) })
  const ids = { pharmacyId: 'p', deviceId: 'd', exceptionId: 'x', staffMemberId: 's' }
  const mark = { ...ids, markedAt: 1, claimUntil: 2, kid: 'k', sig: ANY_SIGNATURE }
  await say(hello({ node: 'cloud' }), { kind: 'ownerMarks', marks: [mark] })
  expect(heard).toBe(times)
})

test('a report counts by its own signature, and is passed on', async () => {
  const { say, heard, pc, node } = await openWithPeer()
  await say(hello())
  const [own] = heard('reports').at(-1)!.reports
  expect(own).toEqual([pc.core.device.id, 0, pc.clock.now, expect.any(String)])
  const [, , , signature] = own!
  const forged: SyncMessage = { kind: 'reports', reports: [[pc.core.device.id, 99, pc.clock.now, signature]] }
  await say(forged, forged)
  expect(await pc.core.log.reports()).toMatchObject([{ sequence: 0 }])
  expect(await pc.core.log.evidence()).toMatchObject([{ reason: 'forgedReport', from: 'peer', count: 2 }])
  expect(node.refusedReports).toHaveLength(1)
})

test("a report's time is never past a sale that it doesn't count", async () => {
  const { pc, node } = await openWithPeer({
    more: ({ core, clock, write }) => ({
      store: {
        ...core.log,
        heads: async () => {
          const held = await core.log.heads()
          // A sale is recorded just now.
          clock.now += 1000
          await write((_, add) =>
            add('packLevelAdded', { productId: 'p', packLevel: { name: 'x', baseUnits: 1 }, by: 'a' }),
          )
          return held
        },
      },
    }),
  })
  await node.report()
  const [report] = await pc.core.log.reports()
  const chain = await pc.core.log.read(pc.core.device.id, 0, 100)
  expect(chain.filter(({ order }) => order <= report!.at)).toHaveLength(report!.sequence)
})

describe('a PC that signed two different chains', () => {
  const key = makePcKey()
  const chain = signedChain('d', key, 3)
  const other = (entries: number) => signedChain('d', key, entries, sequence => (sequence > 1 ? { version: 9 } : {}))

  test.each([
    ['as long', 3],
    ['longer', 5],
    ['shorter', 2],
  ])('is found out by both who hold one: the other is %s', async (_, entries) => {
    const pcs = [await openPc('a'), await openPc('b')] as const
    opened.push(...pcs)
    await pcs[0].core.log.receive(chain)
    await pcs[1].core.log.receive(other(entries))
    const keys = keysOf(pcs)
    keys.add('d', key.publicKey)
    await syncThroughPipe([openSync(pcs[0], keys), openSync(pcs[1], keys)], chanceOf(entries), 1)
    for (const { core } of pcs) {
      expect(await core.log.evidence()).toContainEqual(
        expect.objectContaining({ against: 'device', deviceId: 'd', reason: 'conflict' }),
      )
    }
  })
})
