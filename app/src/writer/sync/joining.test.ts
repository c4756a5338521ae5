import {
  chanceOf,
  checkedWith,
  keysOf,
  openCloudKey,
  openPc,
  openStaffedPcs,
  openSync,
  openTimers,
  PHARMACY,
  type PharmacyPc,
  syncThroughPipe,
} from '@corvessa/testing'
import { expect, test } from 'vitest'
import { openJoining } from './joining.ts'
import { pacedLog } from './paced-log.ts'

/** The program starts on a PC that joins. The others say that they hold so many entries of each PC. */
const start = ({ core }: PharmacyPc, heldByOthers: [deviceId: string, entries: number][] = []) => {
  const timers = openTimers()
  return {
    ...openJoining({ core, clock: timers, heldByOthers: () => heldByOthers }),
    staff: async () => (await core.query({ type: 'staff' })).length,
    /** Lets time pass in steps, so that whatever is due in between happens. */
    pass: async (ms: number) => {
      for (let left = ms; left > 0; left -= 10_000) {
        timers.pass(Math.min(left, 10_000))
        await new Promise(resolve => setTimeout(resolve, 5))
      }
    },
  }
}

test.each([
  ['holds all that was recorded', true],
  ['was left alone for minutes', false],
])('people sign in on a PC that has met only another new one once it %s', async (_, oneComesBack) => {
  const [old] = await openStaffedPcs('a')
  const pcs = [old, await openPc('b'), await openPc('c')] as const
  const [, other, joined] = pcs
  const keys = keysOf(pcs)
  const node = (pc: typeof other) => openSync(pc, keys, { store: pacedLog(pc.core.log) })
  const meet = (...met: [typeof other, typeof other]) => syncThroughPipe([node(met[0]), node(met[1])], chanceOf(1), 0)
  const all = (await old.core.log.heads())[0]!.sequence
  const half = Math.floor(all / 2)
  await node(old).node.report()
  await other.core.log.keep(await old.core.log.read(old.core.device.id, 0, half))
  await other.core.log.noteReports(await old.core.log.reports())

  const { staff, pass, ...joining } = start(joined)
  await meet(other, joined)
  await expect.poll(() => pass(500).then(joining.view)).toEqual({ done: half, of: 2 * all, isDiskFull: false })
  await pass(280_000)
  expect(await staff()).toBe(0)
  if (oneComesBack) {
    await meet(old, joined)
    await pass(500)
  } else await pass(20_000)
  await expect.poll(staff).toBeGreaterThan(0)
  await expect.poll(joining.view).toBe(null)
  await joining.close()
  for (const pc of pcs) await pc.close()
})

/** Notes a report, as sync does once it has checked the signature. */
const report = ({ core, clock }: PharmacyPc, deviceId: string, sequence: number) =>
  core.log.noteReports([{ deviceId, sequence, at: clock.now, signature: 'checked' }])

test('a new PC loses the others midway: it waits for minutes, and then tells people until all is there', async () => {
  const [old] = await openStaffedPcs('a')
  const joined = await openPc('b')
  const { id } = old.core.device
  const all = (await old.core.log.heads())[0]!.sequence
  const half = Math.floor(all / 2)
  await joined.core.log.keep(await old.core.log.read(id, 0, half))
  const connected = start(joined, [[id, all]])
  await connected.pass(100_000)
  await connected.close()

  const alone = start(joined)
  await alone.pass(280_000)
  expect(await alone.staff()).toBe(0)
  await expect.poll(() => alone.pass(10_000).then(alone.staff)).toBeGreaterThan(0)
  await expect.poll(alone.isBusy).toBe(false)
  await alone.close()

  const restarted = start(joined)
  expect(await restarted.arriving()).toEqual({ held: half, of: all })
  await joined.core.log.receive(await old.core.log.read(id, half, all))
  expect(await restarted.arriving()).toBe(null)
  // From now on it is a PC like all others: what they record meanwhile comes as it always does.
  await report(joined, id, all + 1)
  expect(await restarted.arriving()).toBe(null)
  await restarted.close()
  for (const pc of [old, joined]) await pc.close()
})

test('a new PC doesn’t wait for ever for entries that nobody has', async () => {
  const cloud = openCloudKey()
  const [old] = await openStaffedPcs('a')
  const joined = await openPc('b', { timeProofs: checkedWith([cloud]) })
  const { id } = old.core.device
  const all = (await old.core.log.heads())[0]!.sequence
  await joined.core.log.keep(await old.core.log.read(id, 0, all))
  await report(joined, 'lost', 3)
  const joining = start(joined, [[id, 1_000_000]])
  await expect.poll(() => joining.pass(100_000).then(joining.staff)).toBeGreaterThan(0)
  expect(await joining.arriving()).toEqual({ held: all, of: 1_000_003 })
  await report(joined, id, all)
  expect(await joining.arriving()).toEqual({ held: all, of: all + 3 })
  const { pharmacyId } = PHARMACY
  const lost = { reason: 'lost', replacedBy: null, held: null, dataLoss: true, by: null } as const
  await joined.core.recordRetirements([
    cloud.retirement({ pharmacyId, deviceId: 'lost', retiredAt: joined.clock.now, ...lost }),
  ])
  expect(await joining.arriving()).toBe(null)
  await joining.close()
  for (const pc of [old, joined]) await pc.close()
})

test('a PC that reports more than it has, and sells on, keeps nobody out', async () => {
  const [liar] = await openStaffedPcs('a')
  const joined = await openPc('b')
  const { id } = liar.core.device
  const { staff, pass, ...joining } = start(joined)
  for (let sent = 0; sent < 3; sent++) {
    await liar.core.noteClockChange({ change: 'setBack', by: -600_000, source: 'own' })
    const entries = await liar.core.log.read(id, 0, 200)
    await report(joined, id, entries.length + 1)
    await joined.core.log.keep(entries)
    await pass(240_000)
  }
  await expect.poll(staff).toBeGreaterThan(0)
  await joining.close()
  for (const pc of [liar, joined]) await pc.close()
})

test('a PC that joins says when there is no room for what comes, until there is', async () => {
  const [old] = await openStaffedPcs('a')
  const joined = await openPc('b')
  const timers = openTimers()
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const core = {
    ...joined.core,
    workOutKept: async (worked: (done: number, of: number) => void): Promise<void> => {
      worked(3, 6)
      throw full
    },
  }
  const joining = openJoining({ core, clock: timers, heldByOthers: () => [] })
  const viewAfter = (ms: number) => {
    timers.pass(ms)
    return joining.view()
  }
  joining.keepingFailed(full)
  expect(joining.view()).toMatchObject({ isDiskFull: true })
  expect(joining.isBusy()).toBe(false)
  await joined.core.log.keep(await old.core.log.read(old.core.device.id, 0, 5))
  // Nobody knows how much there is of a PC that is long gone, so it waits a little for more.
  await expect.poll(() => viewAfter(500)).toEqual({ done: 5, of: 10, isDiskFull: false })
  await expect.poll(() => viewAfter(10_000)).toEqual({ done: 9, of: 12, isDiskFull: true })
  core.workOutKept = joined.core.workOutKept
  await expect.poll(() => viewAfter(10_000)).toBe(null)
  await joining.close()
  for (const pc of [old, joined]) await pc.close()
})
