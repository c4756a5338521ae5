/*
 * Runs several gates in one process, on loopback, and checks what each of them posts to its
 * writer. openPc plays both the writer and main: it records the messages, answers requests for a
 * signature and keeps what the gate wants remembered. The gates of a test share one temporary
 * folder for discovery, which is how they hear of each other. Each gate is put into gates, so that
 * it is closed before that folder goes.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { deviceKeys, secrets, signerFor } from '../../test/lan-pcs.ts'
import type { LanToWriter, WriterToLan } from '../shared/lan-port.ts'
import { type LanProven, NO_PROVEN } from '../shared/lan-proven.ts'
import { type Gate, type GateOptions, openGate } from './gate.ts'

let folder: string
const gates: Gate[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'lan-'))
})
afterEach(async () => {
  // Gates close one after another, before the folder they use is removed. The splice also empties
  // the list, so the next test starts without them.
  for (const gate of gates.splice(0)) await gate.setListening(false)
  await rm(folder, { recursive: true, force: true })
})

/** A PC's LAN process, and what its writer hears and says. */
const openPc = async (deviceId: string, changes: Partial<GateOptions> = {}) => {
  const heard: LanToWriter[] = []
  const kept: { proven: LanProven; keysWanted: number } = { proven: NO_PROVEN, keysWanted: 0 }
  // The gate replaces say when it calls writer.listen, the last thing it does while opening. A
  // call before that fails the test.
  const pc = { signs: true, say: (_message: WriterToLan): void => expect.unreachable() }
  const post = (message: LanToWriter) => {
    if (message.t !== 'sign') return void heard.push(message)
    const signature = pc.signs ? signerFor(deviceId).sign(message.text) : null
    // The answer comes after post has returned, as it would from the far end of a port. A null
    // signature is a writer that declines.
    queueMicrotask(() => pc.say({ t: 'signed', id: message.id, signature }))
  }
  const publicKey = deviceKeys.find(key => key.deviceId === deviceId)?.publicKey ?? ''
  const gate = await openGate({
    deviceId,
    pharmacyId: 'p',
    secrets,
    publicKey,
    keys: { version: 1, keys: deviceKeys },
    discovery: { kind: 'folder', folder },
    proven: NO_PROVEN,
    listening: true,
    decided: true,
    writer: {
      post,
      listen: take => {
        pc.say = take
      },
      close: () => {},
    },
    // Keeps only the latest state, which a test can hand to a later gate as if the PC had been
    // started again.
    onProven: proven => {
      kept.proven = proven
    },
    onKeysWanted: () => void kept.keysWanted++,
    ...changes,
  })
  gates.push(gate)
  // This is pc itself and not a copy: post reads pc.signs and pc.say at each request, so a test
  // can change signs later and the gate sees it.
  return Object.assign(pc, { gate, heard, kept })
}
type Pc = Awaited<ReturnType<typeof openPc>>

/**
 * Waits until the newest messages are these, in this order. One more message after them would keep
 * it from matching, so it also tells that nothing else followed.
 */
const hears = (pc: Pc, ...messages: LanToWriter[]) =>
  expect.poll(() => pc.heard.slice(-messages.length)).toEqual(messages)

test('PCs find each other, and each session’s texts come at the pace of the writer that takes them', async () => {
  const a = await openPc('a')
  const b = await openPc('b')
  expect(a.heard[0]).toEqual({ t: 'listening', on: true, decided: true })
  await hears(a, { t: 'found', node: 'b' })
  await hears(b, { t: 'found', node: 'a' })

  b.say({ t: 'dial', dial: 7, node: 'a' })
  // Each gate numbers its sessions itself, so the two 1s are equal only because both are the
  // first. The side that was dialled gets null for dial.
  await hears(b, { t: 'open', conn: 1, node: 'a', dial: 7 })
  await hears(a, { t: 'open', conn: 1, node: 'b', dial: null })
  // The writer of a never says "handled" for conn 1, so it gets "first" and then the closing, but
  // not "second".
  for (const text of ['first', 'second']) b.say({ t: 'send', conn: 1, text })
  b.say({ t: 'close', conn: 1, reason: 'done' })
  await hears(
    a,
    { t: 'open', conn: 1, node: 'b', dial: null },
    { t: 'message', conn: 1, text: 'first' },
    { t: 'closed', conn: 1 },
  )
  await hears(b, { t: 'closed', conn: 1 })

  b.say({ t: 'dial', dial: 8, node: 'a' })
  await hears(b, { t: 'open', conn: 2, node: 'a', dial: 8 })
  await hears(a, { t: 'open', conn: 2, node: 'b', dial: null })
  for (const text of ['first', 'second']) b.say({ t: 'send', conn: 2, text })
  await hears(a, { t: 'message', conn: 2, text: 'first' })
  // This settles the promise that receive returned for "first", and only then is "second" posted.
  a.say({ t: 'handled', conn: 2 })
  await hears(a, { t: 'message', conn: 2, text: 'first' }, { t: 'message', conn: 2, text: 'second' })
  // The listener keeps one session for each PC that dials in, and closes the old one before it
  // opens the new: 2 closes, then 3 opens.
  b.say({ t: 'dial', dial: 9, node: 'a' })
  await hears(a, { t: 'closed', conn: 2 }, { t: 'open', conn: 3, node: 'b', dial: null })
})

test('a PC that is retired loses its sessions and addresses at once, whoever dialled', async () => {
  const a = await openPc('a')
  const b = await openPc('b')
  await hears(a, { t: 'found', node: 'b' })
  await hears(b, { t: 'found', node: 'a' })
  a.say({ t: 'dial', dial: 1, node: 'b' })
  await hears(a, { t: 'open', conn: 1, node: 'b', dial: 1 })
  // Now a has two sessions with b, one it dialled and one it took. The listener's rule of one
  // session counts only those that were dialled in.
  b.say({ t: 'dial', dial: 1, node: 'a' })
  await hears(a, { t: 'open', conn: 2, node: 'b', dial: null })

  const retiredAt = '2026-02-01T00:00:00.000Z'
  const keys = deviceKeys.map(key => (key.deviceId === 'b' ? { ...key, retiredAt } : key))
  a.gate.keysChanged(keys, 2)
  // No polling here: keysChanged closes the sessions and forgets the addresses before it returns,
  // in this order.
  expect(a.heard.slice(-3)).toEqual([
    { t: 'closed', conn: 1 },
    { t: 'closed', conn: 2 },
    { t: 'lost', node: 'b' },
  ])
  a.say({ t: 'dial', dial: 2, node: 'b' })
  await hears(a, { t: 'dialFailed', dial: 2 })
  // The key list of b is still the old one, so it does try, and it is a that turns it away.
  b.say({ t: 'dial', dial: 2, node: 'a' })
  await hears(b, { t: 'dialFailed', dial: 2 })
  expect(a.heard.filter(({ t }) => t === 'open')).toHaveLength(2)
})

test('a PC that others can’t reach dials them, also where it reached them before', async () => {
  const a = await openPc('a')
  const before = await openPc('b', { listening: false, decided: false })
  // A gate that doesn't listen runs no discovery either, so it has found nobody.
  expect(before.heard).toEqual([{ t: 'listening', on: false, decided: false }])
  await before.gate.setListening(true)
  await hears(before, { t: 'listening', on: true, decided: true }, { t: 'found', node: 'a' })
  await hears(a, { t: 'found', node: 'b' })
  before.say({ t: 'dial', dial: 1, node: 'a' })
  a.say({ t: 'dial', dial: 1, node: 'b' })
  await expect.poll(() => before.heard.filter(({ t }) => t === 'open')).toHaveLength(2)
  // Which of the two dials finishes first isn't fixed, so the sessions are told apart by dial and
  // not by number.
  const dialled = before.heard.find(message => message.t === 'open' && message.dial !== null)
  const dialledIn = before.heard.find(message => message.t === 'open' && message.dial === null)
  if (dialled?.t !== 'open' || dialledIn?.t !== 'open') return expect.unreachable()
  await before.gate.setListening(false)
  // Closing the listener ends only the session that came in through it. The one that this PC
  // dialled goes on, as the next message shows.
  expect(before.heard.slice(-2)).toEqual([
    { t: 'closed', conn: dialledIn.conn },
    { t: 'listening', on: false, decided: true },
  ])
  before.say({ t: 'send', conn: dialled.conn, text: 'still here' })
  await expect.poll(() => a.heard.some(message => message.t === 'message' && message.text === 'still here')).toBe(true)

  const { proven } = before.kept
  expect(proven.dials).toEqual([{ node: 'a', address: `ws://127.0.0.1:${a.gate.port()}` }])
  // One dead address and one PC that is retired surround the real entry. The gate remembers both
  // addresses of a but reports it once, and leaves the retired PC out.
  const dials = [
    { node: 'a', address: 'ws://127.0.0.1:1' },
    ...proven.dials,
    { node: 'retired', address: 'ws://127.0.0.1:2' },
  ]
  const after = await openPc('b', { listening: false, decided: true, proven: { ...proven, dials } })
  expect(after.heard).toEqual([
    { t: 'listening', on: false, decided: true },
    { t: 'found', node: 'a' },
  ])
  after.say({ t: 'dial', dial: 1, node: 'a' })
  // The dead address costs nothing but a try: no message comes between finding a and the open
  // session.
  await hears(after, { t: 'found', node: 'a' }, { t: 'open', conn: 1, node: 'a', dial: 1 })
})

test('nobody gets a session whose writer signs nothing, or whom the key list doesn’t name', async () => {
  const a = await openPc('a')
  const b = await openPc('b')
  await hears(b, { t: 'found', node: 'a' })
  // Without a signature b can't prove itself, although its key is in the list.
  b.signs = false
  b.say({ t: 'dial', dial: 1, node: 'a' })
  await hears(b, { t: 'dialFailed', dial: 1 })
  const stranger = await openPc('stranger')
  await expect.poll(() => a.kept.keysWanted).toBe(1)
  await hears(stranger, { t: 'found', node: 'b' })
  stranger.say({ t: 'dial', dial: 1, node: 'a' })
  await hears(stranger, { t: 'dialFailed', dial: 1 })
  expect(a.heard.filter(({ t }) => t === 'open')).toEqual([])
  // Still 1: further sightings of the stranger within KEYS_WANTED_EVERY_MS don't ask main again.
  expect(a.kept.keysWanted).toBe(1)
})

test('a PC that was given a new address is reached there, however many it had before', async () => {
  // Takes connections and never answers, so a dial to it ends only when its time is up.
  const silent = createServer().listen(0, '0.0.0.0')
  await once(silent, 'listening')
  const { port } = silent.address() as AddressInfo
  const before = Array.from({ length: 5 }, (_, at) => ({ node: 'a', address: `ws://127.0.0.${at + 2}:${port}` }))
  const b = await openPc('b', { proven: { hosts: [], dials: before } })
  // The dial begins before a exists. Its real address reaches the book while the old ones are
  // being tried.
  b.say({ t: 'dial', dial: 1, node: 'a' })
  const begun = performance.now()
  await openPc('a')
  await hears(b, { t: 'open', conn: 1, node: 'a', dial: 1 })
  // Trying all five first would take 15 seconds, so staying under 9 shows that the new address
  // didn't wait for its turn behind them.
  expect(performance.now() - begun).toBeLessThan(9000) // each of the old ones takes three seconds
  silent.close()
})
