/** Writers of one pharmacy, each with its records and keys, and between them a LAN that only carries. */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type DeviceKey, deviceProofText, publicKeyOf } from '@corvessa/sync'
import { openCloudKey, publishCatalogue, takeCatalogue } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { LanToWriter, WriterToLan } from '../../shared/lan-port.ts'
import type { PcList } from '../../shared/writer-requests.ts'
import { openWriter, type Writer } from '../open-writer.ts'

const cloud = openCloudKey()
const cloudsKey = cloud.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
const timeKeys = [{ kid: cloud.kid, publicKey: cloudsKey }]

const secretsOf = (id: string): DeviceSecrets => ({
  identity: { id, businessId: 'b', pharmacyId: 'p', receiptPrefix: id.toUpperCase() },
  databaseKey: '07'.repeat(32),
  signingKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  registered: { cloudUrl: 'https://cloud.example', setup: null },
})
const pcs = ['aa', 'bb', 'cc'].map(secretsOf)
const keys: DeviceKey[] = pcs.map(({ identity, signingKey }) => ({
  deviceId: identity.id,
  pharmacyId: 'p',
  receiptPrefix: identity.receiptPrefix,
  retiredAt: null,
  publicKey: publicKeyOf(signingKey),
}))

let folder: string
const writers: Writer[] = []
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'pharmacy-'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(async () => {
  for (const writer of writers.splice(0)) await writer.close()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const start = async (secrets: DeviceSecrets): Promise<Writer> => {
  const writer = await openWriter({
    secrets,
    ownerVerified: false,
    onFirstSetupDone: () => {},
    lanSync: true,
    file: path.join(folder, `${secrets.identity.id}.db`),
    chainMarkFile: path.join(folder, `${secrets.identity.id}.mark`),
    lanKeys: { version: 1, keys, timeKeys },
  })
  writers.push(writer)
  return writer
}

/** Plays the LAN processes of all PCs. Messages like `lost` never arrive. */
const openLan = (lost = /^$/) => {
  const ports = new Map<string, { tell: (message: LanToWriter) => void; said: WriterToLan[] }>()
  const ends = new Map<number, { at: string; other: number }>()
  let last = 0

  const tell = (node: string, message: LanToWriter) => setImmediate(() => ports.get(node)?.tell(message))
  const take = (node: string, message: WriterToLan): void => {
    ports.get(node)?.said.push(message)
    if (message.t === 'dial') {
      const [here, there] = [++last, ++last]
      ends.set(here, { at: node, other: there })
      ends.set(there, { at: message.node, other: here })
      tell(node, { t: 'open', conn: here, node: message.node, dial: message.dial })
      tell(message.node, { t: 'open', conn: there, node, dial: null })
    }
    const end = 'conn' in message ? ends.get(message.conn) : undefined
    const other = end && ends.get(end.other)
    if (!end || !other || (message.t === 'send' && lost.test(message.text))) return
    if (message.t === 'send') tell(other.at, { t: 'message', conn: end.other, text: message.text })
    if (message.t === 'close') {
      for (const conn of [end.other, other.other]) {
        tell(ends.get(conn)!.at, { t: 'closed', conn })
        ends.delete(conn)
      }
    }
  }

  return {
    join: async (writer: Writer) => {
      const { id } = writer.core.device
      const said: WriterToLan[] = []
      const listen = (heard: (message: LanToWriter) => void) => void ports.set(id, { tell: heard, said })
      await writer.attachLan?.({ post: message => take(id, message), listen, close: () => {} })
      tell(id, { t: 'listening', on: true, decided: true })
      for (const node of ports.keys()) {
        if (node === id) continue
        tell(id, { t: 'found', node })
        tell(node, { t: 'found', node: id })
      }
      return { said, tell: (message: LanToWriter) => tell(id, message) }
    },
  }
}

const connectedTo = async (writer: Writer) => {
  const answer = await writer.answer({ kind: 'pcs' })
  const { pcs: listed } = (answer.ok && answer.result) as PcList
  return listed.filter(({ thisPc, on }) => !thisPc && on).map(({ prefix }) => prefix)
}

test('PCs of a pharmacy exchange what they record, until one is retired', async () => {
  const [a, b, c] = [await start(pcs[0]!), await start(pcs[1]!), await start(pcs[2]!)]
  const lan = openLan()
  for (const writer of [a, b, c]) await lan.join(writer)
  await expect.poll(() => connectedTo(b)).toEqual(['AA', 'CC'])

  await a.core.recordGivenName('Front')
  const { pcNames } = c.core
  await expect.poll(async () => (await pcNames(['aa'])).get('aa')).toBe('Front')

  const retirement = cloud.retirement({
    pharmacyId: 'p',
    deviceId: 'bb',
    retiredAt: Date.now(),
    reason: 'stolen',
    replacedBy: null,
    held: null,
    dataLoss: false,
    by: null,
  })
  expect(await a.core.recordRetirements([retirement])).toEqual(['recorded'])
  await expect.poll(() => connectedTo(a)).toEqual(['CC'])
  await expect.poll(() => connectedTo(c)).toEqual(['AA'])

  const headsOf = async ({ core }: Writer) =>
    (await core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence])
  await a.core.noteClockChange({ change: 'setBack', by: -600_000, source: 'own' })
  await expect.poll(() => headsOf(c)).toEqual(await headsOf(a))
  expect(await headsOf(b)).not.toEqual(await headsOf(a))
})

test('a new PC knows how many records are missing before any PC’s report has come', async () => {
  const [a, b, c] = [await start(pcs[0]!), await start(pcs[1]!), await start(pcs[2]!)]
  const unregistered = await start(secretsOf('dd'))
  for (const { core } of [a, c, unregistered]) await core.recordGivenName('Front')
  await a.core.log.receive(await c.core.log.read('cc', 0, 1))
  await a.core.log.receive(await unregistered.core.log.read('dd', 0, 1))
  const lan = openLan(/"kind":"reports"|"deviceId":"cc"/)
  for (const writer of [a, b]) await lan.join(writer)
  await expect.poll(() => b.answer({ kind: 'arriving' })).toEqual({ ok: true, result: { held: 1, of: 2 } })
})

test('a newer Master Catalogue copy reaches every PC, though the cloud told it to one', async () => {
  const [a, b] = [await start(pcs[0]!), await start(pcs[1]!)]
  const published = publishCatalogue(cloud, 50)
  await takeCatalogue(a, published)
  const lan = openLan()
  for (const writer of [a, b]) await lan.join(writer)
  await expect.poll(() => b.core.catalogueCopies.loaded()).toBe(JSON.stringify(published.manifest))
})

test("a PC whose time is wrong takes the hub's", async () => {
  const clock = { offset: 3 * 3_600_000, source: 'own', proof: null, cloud: null, issued: 0 }
  writeFileSync(path.join(folder, 'clock.json'), JSON.stringify(clock))
  const wrong = await start(pcs[1]!)
  rmSync(path.join(folder, 'clock.json'))
  const lan = openLan()
  for (const writer of [wrong, await start(pcs[0]!)]) await lan.join(writer)
  const off = async () => {
    const answer = await wrong.answer({ kind: 'time' })
    return Math.abs(Math.round((((answer.ok && answer.result) as { now: number }).now - Date.now()) / 60_000))
  }
  expect(await off()).toBe(180)
  await expect.poll(off).toBe(0)
  const noted = async () => (await wrong.core.query({ type: 'entries' })).map(({ payload }) => payload)
  await expect.poll(noted).toMatchObject([{ change: 'drift', source: 'hub' }])
})

test('the LAN process has nothing signed but proofs that this is the PC it says', async () => {
  const writer = await start(pcs[0]!)
  const { said, tell } = await openLan().join(writer)
  const claim = { audience: 'hub:bb', pharmacyId: 'p', deviceId: 'aa', challenge: 'x'.repeat(43) }
  const proof = deviceProofText(claim)
  const refused = [
    'deadbeef',
    'null',
    JSON.stringify({ ...JSON.parse(proof), more: 1 }),
    JSON.stringify(Object.fromEntries(Object.entries(JSON.parse(proof)).reverse())),
    deviceProofText({ ...claim, deviceId: 'bb' }),
    deviceProofText({ ...claim, challenge: 'short' }),
  ]
  const asked = [...refused, ...Array.from({ length: 61 }, () => proof)]
  for (const [id, text] of asked.entries()) tell({ t: 'sign', id, text })
  const answers = () => said.flatMap(message => (message.t === 'signed' ? [message.signature !== null] : []))
  await expect.poll(answers).toHaveLength(asked.length)
  expect(answers()).toEqual([...refused.map(() => false), ...Array(60).fill(true), false])
})

test('a PC whose chain the cloud found split records nothing until the cloud takes that back; that of another is noted', async () => {
  const writer = await start(pcs[0]!)
  const report = (deviceId: string, sequence: unknown) => ({ deviceId, sequence, how: 'conflict', at: 1 })
  const ownChain = async () => {
    const answer = await writer.answer({ kind: 'ownChain' })
    return answer.ok && answer.result
  }
  writer.cloudSaid(undefined, [report('aa', 'unknown')])
  await expect.poll(ownChain).toEqual({ state: 'split', at: null })
  writer.cloudSaid(undefined, [report('bb', 3)])
  await expect.poll(ownChain).toEqual({ state: 'ok' })
  writer.cloudSaid(undefined, [report('bb', 3)])
  const noted = async () => (await writer.core.query({ type: 'entries' })).map(({ payload }) => payload)
  await expect.poll(noted).toEqual([{ deviceId: 'bb', sequence: 3, how: 'conflict' }])
})
