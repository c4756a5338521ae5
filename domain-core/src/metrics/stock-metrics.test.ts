/*
 * Builds one September of deliveries and sales on two simulated PCs and checks what the stock
 * metrics make of it. The setup runs once and the tests share its stock and clocks. They put their
 * questions through one helper, which asks the first PC with full permissions unless told
 * otherwise. The last test sells and counts stock and moves the clocks on, so it has to stay
 * behind the tests that expect 40 units of soap.
 */
import { exchange, type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MetricContext, MetricRequest } from './ask.ts'
import type { MetricName } from './metrics.ts'

const DAY_MS = 86_400_000
const ALL = new Set(['exportData', 'viewStockAnalytics', 'viewCostsAndMargins', 'sellOnCredit'])
const SEPTEMBER = { kind: 'month', month: '2026-09' } as const

let pc: StaffedPc
let other: StaffedPc
let soap: Goods
let gauze: Goods
let zinc: Goods

/**
 * Fields in `more` come after the defaults and so can replace the period. A refusal throws, which
 * leaves callers with an answer whose total they can read without checking the outcome.
 */
const ask = async <Name extends MetricName>(
  metric: Name,
  more: Partial<MetricRequest<Name>> = {},
  context: Partial<MetricContext> = {},
) => {
  const request = { metric, period: SEPTEMBER, ...more }
  const asker = { permissions: ALL, noNames: false }
  // The context is spread last, so an `asker` given there replaces the whole default one,
  // permissions included.
  const answer = await pc.core.ownerReads.metric(request, { asker, devices: [], ...context })
  if (answer.outcome === 'refused') throw new Error(`It needs ${answer.permission}.`)
  return answer
}

/**
 * Soap comes every ten days and sells one strip a day, gauze came once and has expired, and zinc will expire within the month.
 * It is the 26th.
 */
beforeAll(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  ;[soap, gauze, zinc] = await stockShelves(pc, ['Soap', 'Gauze', 'Zinc'], { quantity: 0 })
  const { supplierId } = await pc.core.execute({ type: 'addSupplier', name: 'Osu' })
  // Quantities are in strips, and a strip holds ten base units: the five of gauze show up below as
  // 50.
  const deliver = (goods: Goods, quantity: number, costPerPack: number, expiry: string) => {
    const lines = [{ ...goods, packLevel: 'Strips', quantity, costPerPack, expiry, batchNumber: 'B' }]
    return pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', supplierId, lines })
  }
  await openTill(pc)
  await deliver(gauze, 5, 200, '2026-09-20')
  await deliver(zinc, 1, 600, '2026-09-28')
  // Day 0 is the 1st and day 25 the 26th. On a day that has both, the delivery comes before the
  // sale.
  for (let day = 0; day <= 25; day++) {
    // Soap comes on the 1st, 11th and 21st, and only the last delivery costs 360 a strip.
    if (day % 10 === 0) await deliver(soap, 10, day === 20 ? 360 : 300, '2028-01-31')
    // 24 single strips and two on the last day make 26, or 260 base units out of the 300
    // delivered.
    if (day > 0) await sell(pc, [{ ...soap, quantity: day === 25 ? 2 : 1 }])
    // Both clocks move together, and not after the last day, so that the tests run on the 26th.
    if (day < 25) for (const { clock } of [pc, other]) clock.now += DAY_MS
  }
  await exchange(pc, other)
})
afterAll(async () => {
  for (const at of [pc, other]) await at.close()
})

test('what is asked of a month that is still running is told as of today', async () => {
  // Soap was bought at two prices, so its value is asked for by itself and only the other two are
  // worked out by hand: 5 × 200 and 1 × 600.
  const soapCost = (await ask('stockValue', { filters: { stockItem: soap.stockItemId } })).total.value!
  expect((await ask('stockValue')).total).toMatchObject({
    onHand: 40 + 50 + 10,
    expired: 50,
    expiredValue: 1000,
    value: soapCost + 1000 + 600,
  })
  // Gauze still counts as in date on its expiry day itself.
  expect((await ask('stockValue', { period: { kind: 'day', day: '2026-09-20' } })).total).toMatchObject({ expired: 0 })
  expect((await ask('expiryRisk')).total).toMatchObject({ expiredBatches: 1, expired: 50 })
  expect((await ask('expiringBatches')).total).toMatchObject({ records: 2, amount: 60 })
  // Gauze and zinc never sold: 50 + 10 units, worth 1000 + 600.
  expect((await ask('deadStock')).total).toMatchObject({ stockItems: 2, newer: 2, onHand: 60, value: 1600 })
  expect((await ask('stockOuts')).total).toMatchObject({ stockItems: 3, daysOut: 3 })
  expect((await ask('movers', { period: { kind: 'day', day: '2026-09-09' } })).total.notEnoughHistory).toBe(3)
})

test('what a supplier charges is compared with the delivery before, and prices with the last one', async () => {
  // Starting on the 12th leaves the delivery of the 11th outside, as the one to compare with: ten
  // strips at 360 against ten at 300. The share is in ten-thousandths, so 600 of 3000 is 2000.
  const dates = { kind: 'dates', from: '2026-09-12', to: '2026-09-30' } as const
  const change = { compared: 1, raised: 1, notCompared: 0, cost: 3600, before: 3000, change: 600, changeShare: 2000 }
  expect((await ask('supplierPriceChange', { period: dates })).total).toMatchObject(change)
  const priced = { stockItems: 3, atOrBelowCost: 1, price: 1500, cost: 360 + 200 + 600 }
  expect((await ask('priceAgainstCost')).total).toMatchObject(priced)
})

test('soap runs out before its next delivery, which should come in five days', async () => {
  // 260 were sold on 25 days in stock, and 40 are left.
  expect((await ask('runOutBeforeDelivery')).total).toEqual({ stockItems: 1, short: 52 - 40, noDeliveryPattern: 0 })
  // 260 units in 25 days is 10.4 a day. Five days need 52, and the 40 left last 3.8 days, told as
  // 3.
  expect((await ask('daysOfCover')).total).toMatchObject({ withCover: 1, shortestCover: 3 })
})

test('what another PC sold before a count is no loss once that is known', async () => {
  expect((await ask('shrinkage')).total.withheld).toEqual({ because: 'noStockCount', windowDays: 90, pharmacies: 1 })
  await openTill(other)
  // The first PC doesn't know of this strip yet and still reckons with 40 units of soap, while 30
  // are there to be counted.
  await sell(other, [{ ...soap, quantity: 1 }])
  for (const { clock } of [pc, other]) clock.now += 60_000
  const { countId } = await pc.core.execute({ type: 'startStockCount' })
  for (const [{ stockItemId }, quantity] of [
    [soap, 30],
    [zinc, 7],
  ] as const) {
    await pc.core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
  }
  for (const { clock } of [pc, other]) clock.now += 60_000
  await pc.core.execute({ type: 'finishStockCount', countId })
  const approvalId = await pc.approve({ kind: 'stockCount', countId, override: true })
  await pc.core.execute({ type: 'approveStockCount', countId, override: true, approvalId })
  // Soap is 10 short and zinc 3, until the other PC's sale arrives and explains the soap.
  expect((await ask('stockAdjustments')).total).toMatchObject({ changes: 2, unitsShort: 13 })

  await exchange(pc, other)
  const { total, rows } = await ask('stockAdjustments', { by: 'staffMember' })
  // Zinc cost 600 for ten units, so the three missing ones are worth 180.
  expect(total).toMatchObject({ changes: 1, unitsShort: 3, valueShort: 180, approvers: 1 })
  expect(rows!.map(({ key }) => key)).toEqual([pc.people.owner.staffMemberId])
  expect((await ask('shrinkage')).total).toMatchObject({ units: 3, cost: 180, withheld: null })
  // This month ends far more than 90 days after the count, and yet the count must still be found.
  const later = { kind: 'month', month: '2027-09' } as const
  expect((await ask('shrinkage', { period: later })).total.withheld).toBeNull()
})
