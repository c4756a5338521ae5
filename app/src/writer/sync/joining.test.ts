import { openPc, openStaffedPcs, openTimers } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { openJoining } from './joining.ts'

test.each([
  ['holds all that the others held when they met', true],
  ['was left alone for minutes', false],
])('people sign in on a PC that has just joined once it %s', async (_, comesBack) => {
  const [old] = await openStaffedPcs('a')
  const { id } = old.core.device
  const all = (await old.core.log.heads())[0]!.sequence
  const half = Math.floor(all / 2)
  const joined = await openPc('b')
  const staff = async () => (await joined.core.query({ type: 'staff' })).length
  let peers = [id]
  const node = { connectedPeers: () => peers, confirmedBy: () => new Map([[id, all]]) }
  const timers = openTimers()
  const joining = openJoining({ core: joined.core, node, clock: timers })
  const keep = async (after: number, upTo: number) =>
    joined.core.log.keep(await old.core.log.read(id, after, upTo - after))
  /** Whatever it does now and then, it does. */
  const pass = async (ms: number) => {
    for (let left = ms; left > 0; left -= 10_000) {
      timers.pass(Math.min(left, 10_000))
      await new Promise(resolve => setTimeout(resolve, 5))
    }
  }

  await keep(0, half)
  await expect.poll(() => pass(500).then(joining.view)).toEqual({ done: half, of: 2 * all })
  peers = []
  await pass(280_000)
  expect(await staff()).toBe(0)
  if (comesBack) {
    await keep(half, all)
    await pass(500)
  } else await pass(20_000)
  await expect.poll(staff).toBeGreaterThan(0)
  await expect.poll(joining.view).toBe(null)
  await joining.close()
  for (const pc of [old, joined]) await pc.close()
})
