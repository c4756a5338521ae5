import { openPc, type PharmacyPc } from '@corvessa/testing'
import { afterEach, describe, expect, test } from 'vitest'
import { entryRow } from './entries.ts'
import type { Entry } from './entry.ts'

const opened: PharmacyPc[] = []
const open = async (name: string) => {
  const pc = await openPc(name)
  opened.push(pc)
  return pc
}
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

const addLevel = (pc: PharmacyPc, name = 'box') =>
  pc.write((_, add) => add('packLevelAdded', { productId: 'p', packLevel: { name, baseUnits: 10 }, by: 'ama' }))

/** A PC with six entries, and another that has heard of none. */
const twoPcs = async () => {
  const maker = await open('a')
  for (const name of ['one', 'two', 'three', 'four', 'five', 'six']) await addLevel(maker, name)
  return { chain: await maker.core.log.read(maker.core.device.id, 0, 10), hearer: await open('b') }
}

const levels = async ({ db }: PharmacyPc) =>
  (await db.selectFrom('added_pack_levels').select('name').orderBy('position').execute()).map(({ name }) => name)

const changed = (entry: Entry, change: Partial<Entry>): Entry => ({ ...entry, ...change })

describe('what the log never takes in', () => {
  test.each<[string, (chain: Entry[]) => Entry[], string, RegExp]>([
    [
      'another pharmacy',
      ([a, b]) => [changed(a!, { payload: '\0' }), changed(b!, { pharmacyId: 'x' })],
      'wrongPharmacy',
      /belongs to another/,
    ],
    ['no proof of time', ([a]) => [changed(a!, { timeProof: '' })], 'malformedEntry', /not even "none"/],
    ['a control character', ([a]) => [changed(a!, { id: 'a\n1' })], 'malformedEntry', /^Entry a\?1 holds/],
    ['a place between two others', ([a]) => [changed(a!, { order: 1.5 })], 'malformedEntry', /malformed order\.$/],
    // No change of a setting could name it as seen.
    [
      'a PC id without end',
      ([a]) => [changed(a!, { deviceId: 'a'.repeat(201), id: `${'a'.repeat(201)}-1` })],
      'malformedEntry',
      /malformed id\.$/,
    ],
    ['an id of another place', ([a, b]) => [changed(a!, { id: b!.id })], 'wrongEntryId', /isn't the id of .* #1\./],
    [
      'another entry at a held place',
      ([a, b]) => [a!, changed(b!, { hash: 'other' })],
      'entryConflict',
      /differs from the one held/,
    ],
    [
      'a link that is broken',
      ([, b, c]) => [b!, changed(c!, { previousHash: 'x' })],
      'brokenChain',
      /doesn't follow .* #2\./,
    ],
    ['an order that goes back', ([, b, c]) => [b!, changed(c!, { order: 5 })], 'brokenChain', /doesn't follow .* #2\./],
  ])('%s refuses the whole batch', async (_, batch, code, message) => {
    const { chain, hearer } = await twoPcs()
    await hearer.core.log.receive(code === 'entryConflict' ? chain.slice(0, 2) : chain.slice(0, 1))
    const before = await hearer.core.log.heads()
    await expect(hearer.core.log.receive(batch(chain))).rejects.toMatchObject({
      code,
      message: expect.stringMatching(message),
    })
    expect(await hearer.core.log.heads()).toEqual(before)
  })
})

test('entries that come too early wait, and join in order once the gap is filled', async () => {
  const { chain, hearer } = await twoPcs()
  await hearer.core.log.receive(chain.slice(0, 3))
  await hearer.core.log.receive([chain[5]!, chain[4]!])
  expect(await levels(hearer)).toEqual(['one', 'two', 'three'])
  await hearer.core.log.receive([chain[3]!])
  expect(await levels(hearer)).toEqual(['one', 'two', 'three', 'four', 'five', 'six'])
  await hearer.core.log.receive(chain)
  expect(await hearer.db.selectFrom('entries_waiting').selectAll().execute()).toEqual([])
})

test('if the program ends while entries that waited are joining the log, the next start takes up the rest', async () => {
  const { chain, hearer } = await twoPcs()
  await hearer.core.log.receive(chain.slice(0, 2))
  await hearer.db
    .insertInto('entries_waiting')
    .values(chain.slice(2).map(entry => entryRow(entry)))
    .execute()
  await hearer.core.log.takeUpLeft()
  expect(await hearer.core.log.read(chain[0]!.deviceId, 0, 10)).toEqual(chain)
})

test('a waiting entry that does not link when its turn comes is dropped, and those after it stay waiting', async () => {
  const { chain, hearer } = await twoPcs()
  await hearer.core.log.receive([changed(chain[2]!, { previousHash: 'x' }), chain[3]!])
  await hearer.core.log.receive(chain.slice(0, 2))
  expect(await levels(hearer)).toEqual(['one', 'two'])
  expect(await hearer.db.selectFrom('entries_waiting').select('sequence').execute()).toEqual([{ sequence: 4 }])
})

describe('reports of how far a PC had got', () => {
  const report = (sequence: number, at: number) => ({ deviceId: 'pc', sequence, at, signature: 's' })

  test('only a later one is kept, and what was reached is never taken back', async () => {
    const { core, clock, db } = await open('a')
    const { now } = clock
    const told = async (sequence: number, at: number) => core.log.noteReports([report(sequence, at)])
    expect(await told(5, now + 300_001)).toBe(false)
    expect(await told(5, now)).toBe(true)
    expect(await told(4, now + 1000)).toBe(false)
    expect(await core.log.reports()).toEqual([report(5, now)])
    const mark = db.selectFrom('core_meta').select('value').where('key', '=', 'reportedUpTo:pc')
    expect(await mark.executeTakeFirst()).toEqual({ value: String(now + 1000) })
    expect(await told(5, now + 2000)).toBe(true)
  })
})

test('findings against peers are counted into one row once there are too many', async () => {
  const { core } = await open('a')
  const finding = {
    against: 'peer',
    deviceId: null,
    reason: 'badHash',
    entryId: null,
    sequence: null,
    otherDeviceId: null,
  } as const
  const from = (peer: number, at = peer) => ({ ...finding, from: `peer ${peer}`, at })
  await core.log.noteEvidence(Array.from({ length: 1000 }, (_, peer) => from(peer)))
  await core.log.noteEvidence([from(2000), from(2001), from(7, 5000)])
  const rows = await core.log.evidence()
  expect(rows).toHaveLength(1001)
  expect(rows.find(row => row.reason === 'overflow')).toMatchObject({ from: '*', count: 2, at: 2000, lastAt: 2001 })
  expect(rows.find(row => row.from === 'peer 7')).toMatchObject({ count: 2, at: 7, lastAt: 5000 })
})
