/*
 * Plays out what happens to a pharmacy's PCs and compares what each of them concludes about
 * retirements signed by a cloud key, PC names, split records and clocks that were put back. The
 * tests write entries or record statements on some PCs, then `exchange` carries the logs between
 * them. After that the PCs have to agree, whichever of them heard what first. Results depend on
 * the clocks that the tests set by hand, so a step can't be moved across a change of a clock.
 */
import {
  type CloudKey,
  checkedWith,
  exchange,
  openCloudKey,
  openPc,
  type PharmacyPc,
  projectedRows,
  staffPcs,
} from '@corvessa/testing'
import { afterEach, describe, expect, test } from 'vitest'
import { readRetiredRecords } from './retired-records.ts'
import type { DeviceRetirement } from './retirement-statement.ts'

const opened: PharmacyPc[] = []
// `splice(0)` hands over the PCs and empties the list at once, so the next test begins with none
// and no PC is closed twice.
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

/**
 * Opens one PC per letter: 'abc' gives three, 'd' gives one. The cast promises three regardless,
 * so take only as many as there are letters. `held` is passed on as the array itself, which lets a
 * test add a key later.
 */
const open = async (names: string, held: readonly CloudKey[] = []) => {
  const pcs = await Promise.all([...names].map(name => openPc(name, { timeProofs: checkedWith(held) })))
  opened.push(...pcs)
  return pcs as [PharmacyPc, PharmacyPc, PharmacyPc]
}

const flags = (
  { db }: PharmacyPc,
  kind: 'dataLoss' | 'afterRetirement' | 'chainSplit' | 'clockSkew' | 'unprojectable',
) =>
  db
    .selectFrom('exceptions')
    .select(['at', 'device_id', 'subject', 'count', 'detail', 'by'])
    .where('kind', '=', kind)
    .orderBy('position')
    .execute()

const MINUTE = 60_000
const payOut = (pc: PharmacyPc, payoutId: string) =>
  pc.write((_, add) =>
    add('cashPayout', {
      payoutId,
      tillSessionId: 'till',
      amount: 1,
      approval: { approvalId: '', requestedBy: 'ama', approvedBy: '', approvedAt: 0, reason: 'other', note: null },
    }),
  )

/**
 * `retiredAt` is the PC's clock at the moment of the call, so moving that clock first gives
 * another statement. `more` is spread last and wins over the defaults.
 */
const retiring = (pc: PharmacyPc, more: Partial<DeviceRetirement> = {}) => ({
  pharmacyId: pc.core.device.pharmacyId,
  deviceId: pc.core.device.id,
  retiredAt: pc.clock.now,
  reason: 'lost' as const,
  replacedBy: null,
  held: null,
  dataLoss: false,
  by: null,
  ...more,
})

describe('a retired PC', () => {
  test('is retired by the cloud alone, once, on every PC', async () => {
    const key = openCloudKey()
    const [a, b, lost] = await open('abc', [key])
    const first = key.retirement(retiring(lost, { dataLoss: true, by: 'ama' }))
    const second = key.retirement(retiring(lost, { reason: 'stolen', retiredAt: lost.clock.now + MINUTE }))
    const foreign = key.retirement(retiring(lost, { pharmacyId: 'another' }))
    const malformed = { ...first, reason: 'replaced' }
    // The answers keep the order of the statements. `second` is only 'held' because `first` has
    // already retired the PC, and an invalid statement doesn't stop the ones after it.
    expect(await a.core.recordRetirements([foreign, first, second, malformed, null])).toEqual([
      'invalid',
      'recorded',
      'held',
      'invalid',
      'invalid',
    ])
    // b hasn't heard of `first`, so it records `second`, which retires the PC a minute later. Once
    // they exchange, both PCs hold to `first`.
    b.clock.now += MINUTE
    expect(await b.core.recordRetirements([second])).toEqual(['recorded'])
    // A statement that is well formed but was changed after signing rejects the whole call,
    // instead of being answered with 'invalid'.
    await expect(a.core.recordRetirements([{ ...second, deviceId: b.core.device.id }])).rejects.toThrow("didn't sign")

    await exchange(a, b)
    for (const pc of [a, b]) {
      expect(await pc.core.retiredDevices()).toMatchObject([{ deviceId: lost.core.device.id, reason: 'lost' }])
      expect(await pc.core.retirementOf(lost.core.device.id)).toEqual(first)
      // One flag stands although both logs now hold two statements, and its time is that of the
      // retirement, not of its recording.
      expect(await flags(pc, 'dataLoss')).toMatchObject([{ at: first.retiredAt, by: 'ama', detail: 'lost' }])
    }
  })

  test('whose statement a PC cannot check yet is retired there once it has the key', async () => {
    const key = openCloudKey()
    const held: CloudKey[] = []
    const [a, , lost] = await open('abc', [key])
    const [late] = await open('d', held)
    await a.core.recordRetirements([key.retirement(retiring(lost))])
    await exchange(a, late)
    expect(await late.core.retiredDevices()).toEqual([])
    expect(await flags(late, 'unprojectable')).toHaveLength(1)
    // This is the array that `late` was opened with, so the key now counts there. `reattest` then
    // applies the entry that was waiting and takes its flag away.
    held.push(key)
    await late.core.reattest()
    expect(await late.core.retiredDevices()).toHaveLength(1)
    expect(await flags(late, 'unprojectable')).toEqual([])
  })

  test('that goes on recording is flagged once, with the number of entries, whatever was heard first', async () => {
    const key = openCloudKey()
    const [a, b, gone] = await open('abc', [key])
    await payOut(gone, 'before')
    // Moving the clock puts 'before' ahead of the retirement. The next three payouts are made at
    // exactly `retiredAt`, which already counts as after it, so the count is 3 and not 4.
    gone.clock.now += MINUTE
    await a.core.recordRetirements([key.retirement(retiring(gone))])
    for (const payout of ['1', '2', '3']) await payOut(gone, payout)
    // Three orders are covered: a knows of the retirement before the payouts, `gone` learns of it
    // after making them, and b gets both in one exchange.
    await exchange(a, gone)
    await exchange(gone, b)
    const [first] = (await gone.core.log.read(gone.core.device.id, 1, 1)).map(entry => entry.correctedTime)
    const flagged = { at: first, device_id: gone.core.device.id, count: 3 }
    for (const pc of [a, b, gone]) expect(await flags(pc, 'afterRetirement')).toMatchObject([flagged])
    await payOut(gone, '4')
    await exchange(gone, a, b)
    for (const pc of [a, b, gone]) expect(await flags(pc, 'afterRetirement')).toMatchObject([{ ...flagged, count: 4 }])
    // Rebuilding replays a's whole log, while b's rows grew with each exchange. A flag that
    // depended on the order of arrival would make them differ.
    await a.core.rebuildProjections()
    expect(await projectedRows(a)).toEqual(await projectedRows(b))
  })
})

test('what may be missing of a lost PC reaches from its newest entry that anyone holds', async () => {
  const key = openCloudKey()
  const [a, lost, empty] = await open('abc', [key])
  // Another PC's clock was fast for a while, and the order of what is made since runs ahead of the time.
  a.clock.now += 30 * MINUTE
  await payOut(a, 'early')
  a.clock.now -= 30 * MINUTE
  for (let entry = 1; entry <= 5; entry++) {
    lost.clock.now += MINUTE
    await payOut(lost, String(entry))
    // From here on a holds entries 1 and 2, while 3 to 5 are on the lost PC alone.
    if (entry === 2) await exchange(a, lost)
  }
  const newest = lost.clock.now
  lost.clock.now += MINUTE
  // `held` is the sequence and time of the newest entry in the cloud: entry 2, made three minutes
  // before entry 5. The retirement comes a minute after entry 5, so all five lie before it.
  await a.core.recordRetirements([
    key.retirement(retiring(lost, { held: [2, newest - 3 * MINUTE] })),
    key.retirement(retiring(empty, { reason: 'stolen' })),
  ])
  const { id } = lost.core.device
  // a isn't retired, so its id adds nothing to the map.
  const read = async () => (await readRetiredRecords(a.db, [id, a.core.device.id])).get(id)
  const told = { deviceId: id, reason: 'lost', replacedBy: null, filled: false, to: lost.clock.now }
  const onlyInTheCloud = { heldSequence: 2, from: newest - 3 * MINUTE, recovered: 0, wholeBefore: false }
  expect(await read()).toEqual({ ...told, ...onlyInTheCloud })
  await exchange(lost, a)
  // Entries 3, 4 and 5 lie beyond the cloud's sequence 2, hence 3 recovered. Entry 5 is still
  // older than the retirement, so more might be missing after it.
  expect(await read()).toEqual({ ...told, heldSequence: 5, from: newest, recovered: 3, wholeBefore: false })
  // Made at the very time of the retirement, this entry counts as after it: `wholeBefore` turns
  // true, but `heldSequence` stays at 5.
  await payOut(lost, 'after')
  await exchange(lost, a)
  expect(await read()).toEqual({ ...told, heldSequence: 5, from: newest, recovered: 3, wholeBefore: true })
  expect(await readRetiredRecords(a.db, [empty.core.device.id])).toMatchObject(
    new Map([[empty.core.device.id, { heldSequence: null, from: null, recovered: 0, wholeBefore: false }]]),
  )
})

test('the Main PC is whoever has taken its place', async () => {
  const key = openCloudKey()
  const [a, b, c] = await open('abc', [key])
  const [staffed] = await staffPcs(a)
  const replace = (gone: PharmacyPc, by: PharmacyPc | null) => {
    const how = by ? { reason: 'replaced' as const, replacedBy: by.core.device.id } : { reason: 'stolen' as const }
    return a.core.recordRetirements([key.retirement(retiring(gone, how))])
  }
  await staffed.core.execute({ type: 'setPharmacySettings', mainPc: a.core.device.id })
  const mainPc = async () => (await a.core.query({ type: 'pharmacySettings' })).mainPc
  // The setting goes on naming a. Reading it follows the replacements from a to b to c, and gives
  // null once the last in the chain is gone without a successor.
  await replace(a, b)
  await replace(b, c)
  expect(await mainPc()).toBe(c.core.device.id)
  await replace(c, null)
  expect(await mainPc()).toBeNull()
})

describe('PCs go by', () => {
  test('the name they were registered under, their predecessor, or what an owner chose last', async () => {
    const key = openCloudKey()
    const pcs = await open('abc', [key])
    const [a, b, c] = await staffPcs(...pcs)
    const [idA, idB, idC] = [a.core.device.id, b.core.device.id, c.core.device.id]
    // The name is trimmed, and the first one recorded stays. A refused name, like b's with a line
    // break, doesn't use up that one chance.
    expect(await a.core.recordGivenName('  Front counter ')).toBe(true)
    expect(await a.core.recordGivenName('Another')).toBe(false)
    expect(await b.core.recordGivenName('two\nlines')).toBe(false)
    await b.core.recordGivenName('New PC')
    await exchange(a, b, c)
    const names = async (pc: PharmacyPc) => Object.fromEntries(await pc.core.pcNames([idA, idB, idC, 'no id']))
    expect(await names(c)).toEqual({ [idA]: 'Front counter', [idB]: 'New PC' })

    await a.core.recordRetirements([key.retirement(retiring(a, { reason: 'replaced', replacedBy: idB }))])
    // A predecessor's name goes before the name that b was registered under, but gives way below
    // to one chosen with `namePc`.
    expect(await names(a)).toEqual({ [idA]: 'Front counter', [idB]: 'Front counter' })

    // With b's clock ahead, its 'Back room' is a later choice than a's 'Store' and wins on all
    // three PCs.
    b.clock.now += MINUTE
    await a.core.execute({ type: 'namePc', deviceId: idC, name: 'Store' })
    await b.core.execute({ type: 'namePc', deviceId: idC, name: 'Back room' })
    await b.core.execute({ type: 'namePc', deviceId: idB, name: 'Till 1' })
    await exchange(a, b, c)
    for (const pc of [a, b, c]) {
      expect(await names(pc)).toEqual({ [idA]: 'Front counter', [idB]: 'Till 1', [idC]: 'Back room' })
    }
    await expect(a.core.execute({ type: 'namePc', deviceId: idC, name: 'x'.repeat(41) })).rejects.toMatchObject({
      code: 'invalidPcName',
    })
    await a.signIn('manager')
    await expect(a.core.execute({ type: 'namePc', deviceId: idC, name: 'Mine' })).rejects.toMatchObject({
      code: 'notPermitted',
    })
  })
})

test('a PC whose records split is reported once by each PC, and flagged from the first report', async () => {
  const [a, b, split] = await open('abc')
  const { id: deviceId } = split.core.device
  // b reports first here, but by a clock that is a minute ahead. The report from a is therefore
  // the earlier one and gives the flag its time and its count, the sequence 7.
  b.clock.now += MINUTE
  expect(await b.core.noteChainSplit({ deviceId, how: 'conflict' })).toBe(true)
  expect(await a.core.noteChainSplit({ deviceId, sequence: 7, how: 'conflict' })).toBe(true)
  expect(await a.core.noteChainSplit({ deviceId, sequence: 8, how: 'conflict' })).toBe(false)
  expect(await a.core.noteChainSplit({ deviceId: a.core.device.id, how: 'conflict' })).toBe(false)
  await exchange(a, b)
  expect(await b.core.noteChainSplit({ deviceId, how: 'conflict' })).toBe(false)
  const reported = { at: a.clock.now, device_id: deviceId, count: 7, detail: 'conflict' }
  for (const pc of [a, b]) expect(await flags(pc, 'chainSplit')).toMatchObject([reported])
  await expect(a.core.noteChainSplit({ deviceId: 'a b', how: 'conflict' })).rejects.toMatchObject({
    code: 'malformedEntry',
  })
})

test('a clock that was ahead is flagged at the first entry after it was put back by more than five minutes', async () => {
  const [a, b] = await open('abc')
  const eight = a.clock.now
  // From 20 back to 8 is 12 minutes and is flagged. The entry at 9 isn't flagged again, though
  // still behind 20. The last entry is five minutes and one millisecond behind the 20 before it,
  // just over the limit, and counts as 5.
  const minutes = [0, 20, 8, 9, 15, 20, 15 - 1 / MINUTE]
  for (const [at, minute] of minutes.entries()) {
    a.clock.now = eight + minute * MINUTE
    await payOut(a, String(at))
  }
  await exchange(a, b)
  for (const pc of [a, b]) {
    expect((await flags(pc, 'clockSkew')).map(({ at, count }) => [(at - eight) / MINUTE, count])).toEqual([
      [8, 12],
      [15 - 1 / MINUTE, 5],
    ])
  }
})
