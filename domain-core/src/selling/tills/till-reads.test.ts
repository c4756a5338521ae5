import { openStaffedPcs, openTill } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('an owner reads how the tills came out, each on the day on which it was opened', async () => {
  const [pc] = await openStaffedPcs('a')
  const { tillSessions, tillSessionSummary, tillsOfDay } = pc.core.ownerReads
  const closes: number[] = []
  for (const counted of [100, 70, 60, 130]) {
    await openTill(pc, 100)
    pc.clock.now += 8 * 3_600_000
    await pc.core.execute({ type: 'closeTillSession', countedCash: counted })
    closes.push(pc.clock.now)
    await pc.signIn('owner')
  }
  await openTill(pc, 100)

  // Opened at 8:00, 16:00 and, closing the day after, 0:00, 8:00 and 16:00.
  expect(await tillsOfDay('2026-09-01')).toEqual({ opened: 2, stillOpen: 0, lastClosedAt: closes[1] })
  expect(await tillsOfDay('2026-09-02')).toEqual({ opened: 3, stillOpen: 1, lastClosedAt: closes[3] })
  expect(await tillSessionSummary({})).toEqual({
    closes: 4,
    balanced: 1,
    short: { count: 2, amount: 70 },
    over: { count: 1, amount: 30 },
    open: 1,
  })
  expect(await tillSessionSummary({ to: '2026-08-31' })).toMatchObject({ closes: 0, short: { amount: 0 }, open: 1 })

  const short = await tillSessions({ result: 'short', limit: 1 })
  expect(short).toMatchObject({ total: 2, rows: [{ variance: -40, openedByName: 'Ama Mensah' }] })
  expect(await tillSessions({ result: 'short', after: short.next })).toMatchObject({
    rows: [{ variance: -30 }],
    next: null,
  })
  expect(await tillSessions({ result: null })).toMatchObject({ rows: [{ closedAt: null, variance: null }] })
  expect((await tillSessions({ from: '2026-09-02' })).total).toBe(3)
  await expect(tillSessions({ result: 'lost' as never })).rejects.toThrow('No such result of a Till Session.')
  await pc.close()
})
