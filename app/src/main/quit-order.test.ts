import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateState } from '../shared/updates.ts'
import { openQuitOrder } from './quit-order.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const minute = 60_000
const ready: UpdateState = { state: 'ready', version: '1.5.0' }

/** A run of the program that notes what it does, in order. */
const openRun = ({ sessionEnds = false, applies = true, hangs = false, triedBefore = false } = {}) => {
  const done: string[] = []
  let state: UpdateState = { state: 'none' }
  const order = openQuitOrder({
    desktop: {
      quit: () => {
        done.push('quit')
        order.quit()
      },
      exit: code => void done.push(`exit ${code}`) as never,
      relaunchAfterExit: () => done.push('relaunch'),
    },
    writer: () => ({ post: message => done.push('moment' in message ? `close for ${message.moment}` : message.type) }),
    updates: () => ({
      state: () => state,
      ready: () => state.state !== 'none',
      triedBefore: () => triedBefore,
      noteTry: () => done.push('note'),
      setRestarting: restarting => {
        state = { ...ready, state: restarting ? 'restarting' : 'ready' }
      },
      apply: async (moment, runAfter) => {
        done.push(`install at ${moment}${runAfter ? ', then run' : ''}`)
        return hangs ? new Promise(() => {}) : applies
      },
    }),
    stopLan: () => done.push('stop LAN'),
    backupDir: 'update-backups',
    sessionEnds: () => sessionEnds,
  })
  return {
    order,
    /** Expects what the run has done since the last call. */
    does: async (...expected: string[]) => {
      await vi.advanceTimersByTimeAsync(0)
      expect(done.splice(0)).toEqual(expected)
    },
    found: () => {
      state = ready
      order.considerStartRestart()
    },
  }
}

const applied = { apply: true, backup: 'file' } as const
const declined = { apply: false, because: 'tillOpen' } as const

test('without an update the writer has three seconds to close', async () => {
  for (const exits of [true, false]) {
    const { order, does } = openRun()
    expect(order.writerExited()).toBe(false)
    expect(order.quit()).toBe('hold')
    await does('stop LAN', 'close')
    if (exits) expect(order.writerExited()).toBe(true)
    else vi.advanceTimersByTime(3000)
    await does('exit 0')
    vi.advanceTimersByTime(3 * minute)
    await does()
  }
})

test('an update that is ready is installed when the program quits, unless the writer declines or Windows ends', async () => {
  for (const answer of [applied, declined]) {
    const { order, does, found } = openRun()
    found()
    order.quit()
    await does('stop LAN', 'close for quit')
    order.closedForUpdate(answer)
    order.writerExited()
    await does(...(answer.apply ? ['install at quit'] : []), 'exit 0')
  }
  const { order, does, found } = openRun({ sessionEnds: true })
  found()
  order.quit()
  await does('stop LAN', 'close')
})

test('soon after the start the program restarts for an update by itself, once', async () => {
  const { order, does, found } = openRun()
  vi.advanceTimersByTime(minute)
  order.pageLoaded()
  vi.advanceTimersByTime(2000)
  found()
  vi.advanceTimersByTime(2999)
  await does()
  vi.advanceTimersByTime(1)
  await does('close for start')
  order.closedForUpdate(declined)
  found()
  vi.advanceTimersByTime(minute)
  await does()
  order.updateNow()
  order.updateNow()
  await does('close for asked')
  order.closedForUpdate(applied)
  await does('stop LAN')
  order.writerExited()
  await does('note', 'install at asked, then run', 'exit 0')
})

test('an update found four minutes after the start comes at once, one found later waits', async () => {
  for (const [minutes, expected] of [
    [4, ['close for start']],
    [5.1, []],
  ] as const) {
    const { order, does, found } = openRun()
    order.pageLoaded()
    vi.advanceTimersByTime(minutes * minute)
    found()
    await does(...expected)
  }
})

test('an update that an earlier run closed for in vain doesn’t close this one by itself', async () => {
  const { order, does, found } = openRun({ triedBefore: true })
  order.pageLoaded()
  found()
  vi.advanceTimersByTime(minute)
  await does()
  order.updateNow()
  await does('close for asked')
})

test('a writer or an installing that doesn’t end costs the update, not the program', async () => {
  for (const exits of [false, true]) {
    const { order, does, found } = openRun({ hangs: true })
    found()
    order.updateNow()
    order.closedForUpdate(applied)
    if (exits) order.writerExited()
    await does('close for asked', 'stop LAN', ...(exits ? ['note', 'install at asked, then run'] : []))
    vi.advanceTimersByTime(2 * minute)
    await does('note', 'relaunch', 'exit 0')
  }
})

test('who closes the window while the program restarts for an update wants it to stay closed', async () => {
  const closing = async () => {
    const run = openRun()
    run.found()
    run.order.updateNow()
    await run.does('close for asked')
    return run
  }
  const before = await closing()
  expect(before.order.quit()).toBe('hold')
  before.order.closedForUpdate(applied)
  before.order.writerExited()
  await before.does('stop LAN', 'install at asked', 'exit 0')

  const after = await closing()
  after.order.closedForUpdate(applied)
  expect(after.order.quit()).toBe('hold')
  after.order.writerExited()
  await after.does('stop LAN', 'install at asked', 'exit 0')

  const refused = await closing()
  refused.order.quit()
  refused.order.closedForUpdate(declined)
  await refused.does('quit', 'stop LAN', 'close for quit')

  const silent = await closing()
  silent.order.quit()
  vi.advanceTimersByTime(2 * minute)
  await silent.does('exit 0')
})

test('an update that can’t be installed after all opens the program again, but not when Windows ends', async () => {
  for (const sessionEnds of [false, true]) {
    const { order, does, found } = openRun({ sessionEnds, applies: false })
    found()
    order.updateNow()
    order.closedForUpdate(applied)
    order.writerExited()
    const tries = ['note', 'install at asked, then run', 'relaunch']
    await does('close for asked', 'stop LAN', ...(sessionEnds ? [] : tries), 'exit 0')
  }
})

test('a PC that is set up afresh ends without its update and opens again, unless somebody closes it', async () => {
  for (const [quits, sessionEnds, opens] of [
    [false, false, ['relaunch']],
    [true, false, []],
    [false, true, []],
  ] as const) {
    const { order, does, found } = openRun({ sessionEnds })
    found()
    order.startAgain()
    if (quits) order.quit()
    await does('stop LAN', 'close')
    order.writerExited()
    await does(...opens, 'exit 0')
  }
})
