/*
 * Runs one PC through two sales, a return and a later void, and asks after each stage what a host
 * would see. The steps build on each other: the place in the entries noted after the return is
 * used again after the void, and the last stock figures rest on all of it. Time moves only where
 * the test moves the clock.
 */
import { openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'

const DAY_MS = 86_400_000
let pc: StaffedPc
beforeAll(async () => {
  ;[pc] = await openStaffedPcs('a')
})
afterAll(() => pc.close())

test('a host is told of the days that changed since it last looked, and what was sold on them', async () => {
  const { core, clock } = pc
  const { catalogueUse, device } = core
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  const first = await sell(pc, [{ ...soap, quantity: 3, entered: 'scan' }])
  clock.now += 2 * 3_600_000
  const { saleId } = await sell(pc, [{ ...soap, quantity: 2 }])
  const lines = [{ line: 0, quantity: 1, restock: true }]
  await core.execute({
    type: 'returnSale',
    saleId,
    lines,
    approvalId: await pc.approve({ kind: 'return', saleId, lines }),
  })
  const cell = { day: '2026-09-01', stockItemId: soap.stockItemId, baseUnitsPerPack: 10, recorded: 30, scanned: 30 }
  // The day given twice is read once, and the text that is no day is passed over.
  const [sold, ...others] = await catalogueUse.soldOn(['2026-09-01', '2026-09-01', 'no day'])
  expect(sold).toMatchObject({ ...cell, units: 40 })
  // Three packs of 10 went out at eight. At ten two were sold and one came back, which leaves 10.
  expect([sold?.hours[8], sold?.hours[10], others]).toEqual([30, 10, []])

  const looked = await catalogueUse.touchedDays({}, 1e9)
  expect(looked).toMatchObject({ days: ['2026-09-01'], more: false, heads: [{ deviceId: device.id }] })
  const held = Object.fromEntries(looked.heads.map(({ deviceId, sequence }) => [deviceId, sequence]))
  expect(await catalogueUse.touchedDays(held, 10)).toEqual({ days: [], heads: [], more: false })

  clock.now += DAY_MS
  const approvalId = await pc.approve({ kind: 'void', saleId: first.saleId })
  await core.execute({ type: 'voidSale', saleId: first.saleId, approvalId })
  // A limit of 0.5 still reads one entry. That one touches no day, and more are waiting.
  expect(await catalogueUse.touchedDays(held, 0.5)).toMatchObject({ days: [], more: true })
  // The void was made a day later, yet the day that changed is that of its sale.
  expect(await catalogueUse.touchedDays(held, 10)).toMatchObject({ days: ['2026-09-01'], more: false })
  expect(await catalogueUse.soldOn(['2026-09-01'])).toMatchObject([{ units: 10, scanned: 0 }])

  expect(await catalogueUse.stock('2026-09-02')).toMatchObject({
    items: [{ onHand: 990 }],
    expiring: [{ expiry: '2028-01-31', units: 990 }],
  })
  // The batch expired the day before, so it no longer counts.
  expect((await catalogueUse.stock('2028-02-01')).expiring).toEqual([])
  expect(await catalogueUse.prices()).toMatchObject([{ baseUnitsPerPack: 10, price: 500 }])
})
