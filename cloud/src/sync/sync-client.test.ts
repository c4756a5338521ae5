/*
 * Plays the cloud against a real SyncClient: messages are built, signed with test keys, cut into
 * fragments and fed in, while a fake socket and a fake sync node record what the client does. The
 * clock and the nonce are fixed, so time samples and signatures can be compared exactly. Signing
 * the proof is asynchronous, so a test that needs an open session must wait for the proof before
 * it sends the welcome. The cases then cover the handshake, the ways a connection ends,
 * backpressure and questions for the time.
 */
import { type CloudTime, type CloudTimeSample, cloudTimeText, ed25519Verifier } from '@corvessa/sync'
import { openCloudKey } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { SyncClient } from './sync-client.ts'
import {
  fragmentsOf,
  type MessageFromCloud,
  type MessageToCloud,
  Reassembly,
  type Welcomed,
  welcomeText,
  wireMessage,
} from './wire.ts'

const cloud = openCloudKey()
const stranger = openCloudKey()
/**
 * Only the cloud's key is listed. The stranger's signatures are well formed, but don't verify
 * against it.
 */
const timeKeys = [
  { kid: cloud.kid, publicKey: cloud.publicKey.export({ format: 'der', type: 'spki' }).toString('base64') },
]

/**
 * Signs the time by itself; the welcome has a second signature that covers the time again.
 */
const timeOf = (t: number, key = cloud): CloudTime => {
  const { kid } = key
  return { t, kid, sig: key.signed(cloudTimeText({ t, kid })) }
}
const cloudTime = timeOf(5000)
const challenge: MessageFromCloud = { k: 'challenge', challenge: 'c'.repeat(22) }
const sync = (frame: string): MessageFromCloud => ({ k: 'sync', cloudTime, frame })

/** A PC with a socket that records what the PC sends; `now` is its clock. */
const openPc = () => {
  const said: MessageToCloud[] = []
  const events: string[] = []
  const samples: CloudTimeSample[] = []
  const frames: string[] = []
  const handled: (() => void)[] = []
  // Without a limit, so that only the client's own limits can end a connection here.
  const reassembly = new Reassembly(Number.POSITIVE_INFINITY)
  const pc = { now: 100 }
  const client = new SyncClient(
    {
      send: fragment => {
        const text = reassembly.add(fragment)
        // Keeps the JSON before the line feed; a sync frame after it would be dropped.
        if (text !== null) said.push(JSON.parse(text.slice(0, text.indexOf('\n'))))
      },
      end: () => void events.push('end'),
      pause: () => void events.push('pause'),
      resume: () => void events.push('resume'),
    },
    {
      deviceId: 'pc',
      pharmacyId: 'p',
      timeKeys: () => timeKeys,
      verifier: ed25519Verifier,
      sign: async () => 'AAAA',
      nonce: () => 'n'.repeat(43),
      node: {
        open: () => ({
          opened: Promise.resolve(),
          receive: frame => {
            frames.push(frame)
            // Stays pending until a test calls the stored function, which makes the node as slow
            // as the test wants.
            return new Promise(resolve => handled.push(resolve))
          },
          closed: () => void events.push('left'),
        }),
      },
      rawNow: () => pc.now,
      onTime: sample => void samples.push(sample),
      onOpen: () => void events.push('open'),
    },
  )
  const pass = (ms: number): void => {
    pc.now += ms
  }
  // Delivers everything in one go, with no chance for a promise to settle between messages, like
  // data that was read from the socket together.
  const hear = (...messages: MessageFromCloud[]) => {
    for (const message of messages) for (const fragment of fragmentsOf(wireMessage(message))) client.received(fragment)
  }
  return { client, said, events, samples, frames, handled, hear, pass }
}

/**
 * A changed deviceId or pharmacyId is both sent and signed. A changed nonce or t alters only the
 * signed text, because the message has no nonce and takes its time from `time`.
 */
const welcome = (changed: Partial<Welcomed> = {}, by = cloud, time = cloudTime): MessageFromCloud => {
  const { kid, t } = time
  const named = { pharmacyId: 'p', deviceId: 'pc' }
  const covered = { kid, t, challenge: 'c'.repeat(22), nonce: 'n'.repeat(43), ...named, ...changed }
  const { deviceId, pharmacyId } = covered
  return { k: 'welcome', deviceId, pharmacyId, cloudTime: time, sig: by.signed(welcomeText(covered)) }
}

const openSession = async () => {
  const pc = openPc()
  pc.hear(challenge)
  // The moment of sending is noted only after signing, so moving the clock or sending the welcome
  // earlier would spoil the sample.
  await expect.poll(() => pc.said).toHaveLength(1)
  pc.pass(40)
  pc.hear(welcome())
  return pc
}

test('the cloud is believed once it has proved itself, and what follows at its heels is heard', async () => {
  const pc = openPc()
  pc.hear(challenge)
  await expect
    .poll(() => pc.said)
    .toMatchObject([
      {
        k: 'proof',
        nonce: 'n'.repeat(43),
        proof: { audience: 'cloud:sync', challenge: 'c'.repeat(22), deviceId: 'pc' },
      },
    ])
  pc.pass(40)
  // Longer than the 4096 characters allowed in the handshake, and than one fragment. It gets
  // through only because the client raises its limit as soon as the welcome is accepted.
  const hello = 'h'.repeat(20_000)
  pc.hear(welcome(), sync(hello), sync('next'))
  // The proof left at 100 and the welcome came 40 later, at 140.
  expect(pc.samples).toEqual([{ proof: `${cloud.kid}.5000.${cloudTime.sig}`, sentAt: 100, receivedAt: 140 }])
  expect([pc.client.isOpen, pc.frames]).toEqual([true, [hello, 'next']])
})

// In the last row the welcome's signature does cover 6000, but the time's own signature was made
// for 5000, so only the separate check of the time refuses it. The row with the unknown kid fails
// earlier, as no key is found.
test.each<[string, MessageFromCloud]>([
  ['for another PC', welcome({ deviceId: 'other' })],
  ['of another pharmacy', welcome({ pharmacyId: 'other' })],
  ['from an earlier connection', welcome({ nonce: 'o'.repeat(43) })],
  ["signed with a stranger's key", welcome({}, stranger)],
  ['by a key that this PC does not hold', welcome({}, cloud, { ...cloudTime, kid: 'other' })],
  ['with a time that nobody signed', welcome({ t: 6000 }, cloud, { ...cloudTime, t: 6000 })],
])('who answers with a welcome %s is not the cloud', async (_, lie) => {
  const pc = openPc()
  pc.hear(challenge)
  await expect.poll(() => pc.said).toHaveLength(1)
  pc.hear(lie, sync('hello'))
  expect(pc.client.ended).toEqual({ by: 'device', reason: 'notTheCloud' })
  // There is no "left", because no session with the node was ever opened.
  expect([pc.events, pc.frames, pc.samples]).toEqual([['end'], [], []])
})

const MALFORMED = { by: 'device', reason: 'malformed' }

// The nonce is drawn before signing is awaited, so even a welcome in the same tick is measured
// against it. The refusal of 5000 characters exceeds the handshake limit and is never parsed, so
// it ends as malformed and not as the cloud's refusal.
test.each<[string, MessageFromCloud[], object]>([
  ['a welcome first', [welcome()], MALFORMED],
  ['records first', [sync('hello')], MALFORMED],
  ['a challenge that is too short', [{ k: 'challenge', challenge: 'c'.repeat(21) }], MALFORMED],
  ['records before the welcome', [challenge, sync('hello')], MALFORMED],
  [
    'a welcome before it could know the proof',
    [challenge, welcome({ nonce: '' })],
    { by: 'device', reason: 'notTheCloud' },
  ],
  ['a first message without end', [{ k: 'refused', reason: 'x'.repeat(5000) }], MALFORMED],
  ['a refusal', [{ k: 'refused', reason: 'retired' }], { by: 'cloud', reason: 'retired' }],
])('a connection ends once, with %s', async (_, messages, ended) => {
  const pc = openPc()
  // The extra challenge and the close come after the end and must not replace its reason or end
  // the socket twice.
  pc.hear(...messages, challenge)
  pc.client.close()
  // Gives a proof that is still being signed time to finish; it must then not be sent.
  await new Promise(setImmediate)
  expect([pc.client.ended, pc.events, pc.said]).toEqual([ended, ['end'], []])
})

test('nothing but records and the time comes after the welcome', async () => {
  for (const again of [challenge, welcome()]) {
    const pc = await openSession()
    pc.hear(again, sync('more'))
    // The session is told before the socket is ended, and "more" never reaches the node.
    expect([pc.client.ended, pc.frames, pc.events]).toEqual([MALFORMED, [], ['open', 'left', 'end']])
  }
})

test('a cloud that is faster than this PC works is read no further, and what was read already waits', async () => {
  const pc = await openSession()
  // Three unfinished frames are below the limit of four, so nothing is paused yet.
  pc.hear(sync('1'), sync('2'), sync('3'))
  expect(pc.events).toEqual(['open'])
  pc.hear(sync('4'), sync('5'))
  expect([pc.events, pc.frames]).toEqual([
    ['open', 'pause'],
    ['1', '2', '3', '4'],
  ])
  // The loop that finishes "1" takes "5" from the queue, so four frames are still in work and the
  // socket stays paused.
  pc.handled.shift()?.()
  await new Promise(setImmediate)
  expect([pc.events, pc.frames.at(-1)]).toEqual([['open', 'pause'], '5'])
  // Now "2" is done and nothing waits, so its loop ends and the socket resumes.
  pc.handled.shift()?.()
  await expect.poll(() => pc.events).toEqual(['open', 'pause', 'resume'])
})

test('the time is taken from answers to the last five questions, whichever comes first', async () => {
  const pc = await openSession()
  // Drops the sample that came with the welcome.
  pc.samples.length = 0
  for (let ask = 1; ask <= 6; ask++) {
    pc.pass(10)
    pc.client.askTime()
  }
  // The questions went out at 150, 160 and so on to 200. The sixth pushed out the first, the
  // second answer to 2 finds it already used, and 7 was never asked; so 6 gives 200 and 2 gives
  // 160.
  for (const n of [1, 6, 2, 2, 7]) pc.hear({ k: 'time', n, cloudTime })
  expect(pc.samples.map(({ sentAt }) => sentAt)).toEqual([200, 160])
  expect(pc.said.slice(1)).toEqual([1, 2, 3, 4, 5, 6].map(n => ({ k: 'timeAsk', n })))
})
