import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Entry } from '@corvessa/domain-core'
import { makePcKey, PHARMACY, signedChain } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type OwnChain, openOwnChain } from './own-chain.ts'

const key = makePcKey()
const chain = signedChain('pc', key, 12)
/** What the PC would have signed, had it gone on from an older copy. */
const other = signedChain('pc', key, 12, sequence => (sequence < 8 ? {} : { correctedTime: 1 }))
const behind = { state: 'behind', have: 5 }

let folder: string
const opened: OwnChain[] = []
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'chain-'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(async () => {
  for (const one of opened.splice(0)) await one.close()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const markFile = () => path.join(folder, 'marks', 'pc.mark')

/** Starts the PC with so much of its chain in the log. */
const start = async (entries: number, { of = chain, startCheckMs = 0, deviceId = 'pc' } = {}) => {
  for (const one of opened.splice(0)) await one.close()
  let log: Entry[] = of.slice(0, entries)
  let now = 0
  const own = await openOwnChain({
    deviceId,
    pharmacyId: PHARMACY.pharmacyId,
    publicKey: key.publicKey,
    pharmacyKey: '07'.repeat(32),
    log: {
      heads: async () => log.slice(-1),
      read: async (_, after, limit) => log.slice(after, after + limit),
      newestWaiting: async () => null,
    },
    markFile: markFile(),
    startCheckMs,
    onChange: () => {},
    monotonic: () => now,
  })
  opened.push(own)
  return {
    own,
    pass: (seconds: number) => {
      now += seconds * 1000
    },
    grow: async (to: number) => {
      log = of.slice(0, to)
      await own.refresh()
    },
  }
}

test('a PC whose data was put back records nothing until its later records are back', async () => {
  await start(12)
  const { own, grow } = await start(5)
  expect(own.view()).toEqual({ ...behind, need: 12, by: 'mark' })
  expect(own.check).toThrow('put back to an older copy')
  await grow(11)
  expect(own.view()).toMatchObject({ have: 11, need: 12 })
  await grow(12)
  expect(own.view()).toEqual({ state: 'ok' })
  expect(own.check).not.toThrow()
})

test('records that differ from those once made split the chain for good', async () => {
  await start(9)
  const { own } = await start(10, { of: other })
  expect(own.view()).toEqual({ state: 'split', at: 9 })
  expect((await start(10, { of: other })).own.view()).toEqual({ state: 'split', at: 9 })
})

test.each<[string, () => void, string?]>([
  ['emptied by a power cut', () => writeFileSync(markFile(), '')],
  [
    'altered',
    () => {
      const mark = JSON.parse(readFileSync(markFile(), 'utf8'))
      writeFileSync(markFile(), JSON.stringify({ ...mark, body: `AAAA${mark.body.slice(4)}` }))
    },
  ],
  ["another PC's", () => {}, 'pc2'],
])('a mark that was %s counts as none', async (_, spoil, deviceId = 'pc') => {
  await start(12)
  for (const one of opened.splice(0)) await one.close()
  spoil()
  expect((await start(5, { deviceId })).own.view()).toEqual({ state: 'ok' })
})

test('a PC that only says it holds more is waited for as long as something comes', async () => {
  const { own, pass, grow } = await start(5)
  await own.heard('b', 12, false)
  expect(own.view()).toEqual({ ...behind, need: 12, by: 'pc' })
  pass(29)
  await grow(6)
  pass(29)
  expect(own.view()).toMatchObject({ state: 'behind', have: 6 })
  pass(1)
  expect(own.view()).toEqual({ state: 'ok' })
  await own.heard('b', 12, false)
  expect(own.view()).toEqual({ state: 'ok' })
  // When "b" comes back it is waited for once more, but not a third time.
  for (const state of ['behind', 'ok']) {
    own.left('b')
    await own.heard('b', 12, false)
    expect(own.view()).toMatchObject({ state })
    pass(30)
    expect(own.view()).toEqual({ state: 'ok' })
  }
  own.delivered('b', 1)
  await own.heard('b', 12, false)
  expect(own.view()).toMatchObject({ state: 'behind' })
})

test("the cloud's word holds the start, ends a claim that it doesn't bear out, and is owed what it shows", async () => {
  const { own, pass } = await start(5, { startCheckMs: 10_000 })
  expect(own.view()).toEqual({ state: 'checking' })
  const ready = own.ready()
  const said = (sequence: number) => own.cloudSaid({ sequence, hash: chain[sequence - 1]!.hash }, true)
  await said(5)
  await ready
  expect(own.view()).toEqual({ state: 'ok' })
  await own.heard('b', 6, false)
  pass(4)
  await said(5)
  expect(own.view()).toMatchObject({ state: 'behind' })
  pass(1)
  await said(5)
  expect(own.view()).toEqual({ state: 'ok' })
  await said(8)
  pass(100)
  expect(own.view()).toEqual({ ...behind, need: 8, by: 'cloud' })
  own.cloudSplit(7)
  expect(own.view()).toEqual({ state: 'split', at: 7 })
  own.cloudSplit(false)
  expect(own.view()).toMatchObject(behind)
})

test('nothing is recorded between the cloud’s hello and what it says', async () => {
  const { own } = await start(5, { startCheckMs: 10_000 })
  const heard = own.heard('cloud', 12, true)
  expect(own.check).toThrow()
  await heard
  expect(own.view()).toEqual({ ...behind, need: 12, by: 'cloud' })
})
