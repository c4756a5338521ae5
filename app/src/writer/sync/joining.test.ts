import { chanceOf, keysOf, openPc, openStaffedPcs, openSync, openTimers, syncThroughPipe } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { openJoining } from './joining.ts'
import { pacedLog } from './paced-log.ts'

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

  const timers = openTimers()
  const joining = openJoining({ core: joined.core, clock: timers })
  const staff = async () => (await joined.core.query({ type: 'staff' })).length
  /** Lets time pass in steps, so that whatever is due in between happens. */
  const pass = async (ms: number) => {
    for (let left = ms; left > 0; left -= 10_000) {
      timers.pass(Math.min(left, 10_000))
      await new Promise(resolve => setTimeout(resolve, 5))
    }
  }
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
  const joining = openJoining({ core, clock: timers })
  const viewAfter = (ms: number) => {
    timers.pass(ms)
    return joining.view()
  }
  joining.keepingFailed(full)
  expect(joining.view()).toMatchObject({ isDiskFull: true })
  expect(joining.isBusy()).toBe(false)
  await joined.core.log.keep(await old.core.log.read(old.core.device.id, 0, 5))
  // Nobody knows how much there is of a PC that is long gone.
  await expect.poll(() => viewAfter(10_000)).toEqual({ done: 9, of: 12, isDiskFull: true })
  core.workOutKept = joined.core.workOutKept
  await expect.poll(() => viewAfter(10_000)).toBe(null)
  await joining.close()
  for (const pc of [old, joined]) await pc.close()
})
