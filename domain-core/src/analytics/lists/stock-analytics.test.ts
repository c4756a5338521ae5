import {
  chanceOf,
  type Goods,
  OPENING_TIME,
  openStaffedPcs,
  openTill,
  type StaffedPc,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { Entry } from '../../log/entry.ts'
import type { Sale } from '../../selling/sales/sales.ts'
import type { Delivery } from '../../stock/deliveries.ts'
import { addCalendarDays, dateOfUtc, daysBetween } from '../../vocabulary/calendar.ts'
import type { ReturnedGoods } from '../sale-facts.ts'
import { largestSoldPack } from './packs.ts'

const DAY = 86_400_000
const OPENING_DAY = dateOfUtc(OPENING_TIME)

const takeBack = async (pc: StaffedPc, saleId: string, quantity: number, restock: boolean) => {
  const lines = [{ line: 0, quantity, restock }]
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  await pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
}

/** Four months of random trade with a few stock items, which run out again and again. */
const tradeAtRandom = async (pc: StaffedPc, goods: readonly Goods[]) => {
  const chance = chanceOf(34)
  const sold: string[] = []
  await openTill(pc)
  for (let step = 0; step < 700; step++) {
    pc.clock.now += chance.below(DAY / 3)
    const item = chance.pick(goods)
    const quantity = 1 + chance.below(3)
    const happens = chance.below(20)
    const earlier = happens === 3 || happens === 4 ? sold.splice(chance.below(sold.length), 1)[0] : undefined
    // The lists remember what was sold on each day. Later sales, voids and returns must show all the same.
    if (step % 50 === 0) await pc.core.query({ type: 'stockOuts', day: dateOfUtc(pc.clock.now) })
    if (happens < 3) {
      const lines = [{ ...item, quantity: 4 * quantity, batchNumber: 'B', expiry: '2028-01-31', costPerPack: 300 }]
      await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV', lines })
    } else if (happens === 3 && earlier) await takeBack(pc, earlier, 1, chance.below(3) > 0)
    else if (happens === 4 && earlier) {
      const approvalId = await pc.approve({ kind: 'void', saleId: earlier })
      await pc.core.execute({ type: 'voidSale', saleId: earlier, approvalId })
    } else sold.push((await sell(pc, [{ ...item, quantity }])).saleId)
  }
}

/** The same figures by a plain loop over the entries, one day after another. */
const reckon = (entries: readonly Entry[], stockItemId: string, last: string) => {
  const moved: { day: string; units: number }[] = []
  const sales = new Map<string, { day: string; units: number }>()
  const returns: { day: string; saleId: string; units: number }[] = []
  for (const { type, payload, correctedTime } of entries) {
    const day = dateOfUtc(correctedTime)
    if (day > last && type !== 'saleVoided') continue
    if (type === 'delivery') {
      for (const line of (payload as Delivery).lines) {
        if (line.stockItemId === stockItemId) moved.push({ day, units: line.baseUnitQuantity })
      }
    }
    if (type === 'sale') {
      const { saleId, lines } = payload as Sale
      if (lines[0]!.stockItemId !== stockItemId) continue
      sales.set(saleId, { day, units: lines[0]!.baseUnitQuantity })
      moved.push({ day, units: -lines[0]!.baseUnitQuantity })
    }
    if (type === 'saleVoided') {
      const { saleId } = payload as { saleId: string }
      const sale = sales.get(saleId)
      if (sale && day <= last) moved.push({ day, units: sale.units })
      sales.delete(saleId)
    }
    if (type === 'saleReturned') {
      const { saleId = '', lines } = payload as ReturnedGoods
      const { restock, baseUnitQuantity: units } = lines[0]!
      if (!sales.has(saleId) || !restock) continue
      moved.push({ day, units })
      returns.push({ day, saleId, units })
    }
  }

  const first = addCalendarDays(last, -89)
  const heldBefore = (day: string) => moved.reduce((sum, one) => (one.day < day ? sum + one.units : sum), 0)
  const figures = { daysOut: 0, inStockDays: 0, units: 0 }
  for (let day = first; day <= last; day = addCalendarDays(day, 1)) {
    if (!moved.some(one => one.day <= day)) continue
    if (heldBefore(day) <= 0) {
      figures.daysOut++
      continue
    }
    figures.inStockDays++
    for (const [saleId, sale] of sales) {
      if (sale.day !== day) continue
      figures.units += sale.units
      for (const back of returns) if (back.saleId === saleId) figures.units -= back.units
    }
  }
  return { ...figures, onHand: heldBefore(addCalendarDays(last, 1)) }
}

test('days out, units sold and cover are what a plain loop over the days finds, of few items and of many', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const goods = await stockShelves(pc, ['Amoxicillin', 'Bandage', 'Gauze', 'Paracetamol', 'Soap'], { quantity: 0 })
  // So many stock items that their sales are read day by day.
  await stockShelves(
    pc,
    Array.from({ length: 200 }, (_, at) => `Thing ${at}`),
    { quantity: 0 },
  )
  await tradeAtRandom(pc, goods)
  const entries = await core.query({ type: 'entries' })
  const end = daysBetween(OPENING_DAY, dateOfUtc(pc.clock.now))
  expect(end).toBeGreaterThan(100)
  for (const after of [end, end + 30, end - 1, 90, 89, 40, 5]) {
    const day = addCalendarDays(OPENING_DAY, after)
    const few = await core.query({ type: 'demand', day, limit: 5 })
    const many = await core.query({ type: 'demand', day, sort: 'cover' })
    const outs = await core.query({ type: 'stockOuts', day })
    for (const [at, { stockItemId }] of goods.entries()) {
      const { units, inStockDays, daysOut, onHand } = reckon(entries, stockItemId, day)
      const unexpired = Math.max(onHand, 0)
      const daysOfCover = units > 0 ? Math.floor((unexpired * inStockDays) / units) : null
      const demand =
        inStockDays < 14
          ? { state: 'notEnoughHistory', inStockDays }
          : { state: 'enough', inStockDays, units, daysOfCover }
      const ofItem = (row: { stockItemId: string }) => row.stockItemId === stockItemId
      expect(few.rows[at], `${day}, few`).toMatchObject({ stockItemId, onHand, unexpired, demand })
      expect(many.rows.find(ofItem), `${day}, many`).toMatchObject({ onHand, unexpired, demand })
      expect(outs.rows.find(ofItem)?.daysOut ?? 0, `${day}, days out`).toBe(daysOut)
    }
  }
  await pc.close()
})

/** One strip of ten is sold on each of the days that follow. */
const sellDaily = async (pc: StaffedPc, goods: Goods, days: number) => {
  for (let day = 0; day < days; day++) {
    pc.clock.now += DAY
    await sell(pc, [{ ...goods, quantity: 1 }])
  }
}

const deliver = (
  pc: StaffedPc,
  goods: Goods,
  quantity: number,
  more: { expiry?: string; supplierId?: string } = {},
) => {
  const { expiry = '2028-01-31', ...from } = more
  const lines = [{ ...goods, quantity, batchNumber: 'B', expiry, costPerPack: 300 }]
  return pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV', lines, ...from })
}

test('what is short of its level or its cover is ordered in whole packs, what a supplier brought last first', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const [soap, gauze, zinc] = await stockShelves(pc, ['Soap', 'Gauze', 'Zinc'], { quantity: 0 })
  await openTill(pc)
  const { supplierId } = await core.execute({ type: 'addSupplier', name: 'Adom' })
  await deliver(pc, soap, 33)
  // Sold before the delivery was recorded, so only two of its ten strips are left.
  await sell(pc, [{ ...gauze, quantity: 8 }])
  await deliver(pc, gauze, 10, { supplierId })
  await core.execute({ type: 'setReorderLevel', stockItemId: gauze.stockItemId, reorderLevel: 25 })
  // It will have expired by then: it is still there, but can't be sold.
  await deliver(pc, zinc, 3, { expiry: '2026-09-15' })
  await core.execute({ type: 'setReorderLevel', stockItemId: zinc.stockItemId, reorderLevel: 20 })
  await sellDaily(pc, soap, 28)

  const day = dateOfUtc(pc.clock.now)
  const ofSoap = {
    name: 'Soap',
    onHand: 50,
    daysOfCover: 5,
    target: { kind: 'coverTarget', days: 14 },
    shortBy: 90,
    order: { packLevel: 'strip', baseUnits: 10, packs: 9 },
  }
  const ofGauze = {
    name: 'Gauze',
    onHand: 20,
    unexpired: 20,
    daysOfCover: null,
    target: { kind: 'reorderLevel', baseUnits: 25 },
    shortBy: 5,
    order: { packLevel: 'strip', baseUnits: 10, packs: 1 },
  }
  const ofZinc = { name: 'Zinc', onHand: 30, unexpired: 0, shortBy: 20 }
  const suggestions = { type: 'reorderSuggestions', day } as const
  expect((await core.query(suggestions)).rows).toMatchObject([ofSoap, ofGauze, ofZinc])
  expect((await core.query({ ...suggestions, supplierId })).rows).toMatchObject([
    { ...ofGauze, fromSupplier: true },
    { ...ofSoap, fromSupplier: false },
    ofZinc,
  ])
  // Gauze is no dead stock: it sold on the day on which it came.
  expect((await core.query({ type: 'deadStock', day })).rows).toMatchObject([{ name: 'Zinc', onHand: 30 }])
  // A day out cost what a day in stock brings: 28 packs in 28 days.
  expect((await core.query({ type: 'stockOuts', day, text: 'soap' })).rows).toMatchObject([
    { daysOut: 1, inStockDays: 28, salesLost: { pack: { packLevel: 'strip', baseUnits: 10 }, packs: 1, value: 500 } },
  ])
  await pc.close()
})

test('packs are found however they are spelled, and called as the product calls them', () => {
  const levels = { baseUnit: 'tablet', packLevels: [{ name: 'strips', baseUnits: 10 }] }
  expect(largestSoldPack(levels, [{ packLevel: 'strip', price: 500 }])).toEqual({
    name: 'strips',
    baseUnits: 10,
    price: 500,
  })
  expect(largestSoldPack(levels, [{ packLevel: 'box', price: 500 }])).toEqual({
    name: 'tablet',
    baseUnits: 1,
    price: null,
  })
})

test('each batch adds to the risk only what those that expire before it have not counted', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'], { quantity: 0 })
  await openTill(pc)
  await deliver(pc, soap, 20)
  await deliver(pc, gauze, 2, { expiry: '2026-09-15' })
  await sellDaily(pc, soap, 20)
  const day = dateOfUtc(pc.clock.now)
  await deliver(pc, soap, 15, { expiry: addCalendarDays(day, 10) })
  await deliver(pc, soap, 30, { expiry: addCalendarDays(day, 30) })

  const risk = { type: 'expiryRisk', day } as const
  expect((await core.query(risk)).rows).toMatchObject([
    { name: 'Soap', daysLeft: 10, quantity: 150, atRisk: 50, value: 1500 },
    { name: 'Soap', daysLeft: 30, quantity: 300, atRisk: 100, value: 3000 },
  ])
  expect(await core.query({ ...risk, withinDays: 10 })).toMatchObject({ total: 1 })
  expect((await core.query({ ...risk, stock: 'expired', withinDays: 0 })).rows).toMatchObject([
    { name: 'Gauze', daysLeft: daysBetween(day, '2026-09-15'), quantity: 20, atRisk: 20 },
  ])
  // It is in date on the day of its expiry.
  expect(await core.query({ ...risk, day: '2026-09-15', stock: 'expired' })).toMatchObject({ total: 0 })
  for (const [change, message] of [
    [{ day: '2026-02-30' }, 'The day is a calendar date, written YYYY-MM-DD.'],
    [{ withinDays: 0 }, 'Expiring soon looks 1 to 365 days ahead.'],
    [{ filter: 'most' }, 'No such filter of Expiry Risk.'],
    [{ text: 7 }, 'Words to find is text.'],
    [{ after: 'x' }, "That isn't a page of this list."],
  ] as const) {
    await expect(core.query({ ...risk, ...change } as never)).rejects.toThrow(message)
  }
  expect((await core.query({ ...risk, limit: 0.5 })).rows).toHaveLength(2)
  await pc.close()
})

test('the ranking takes tax off only where it was charged, and keeps its places whatever is searched for', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const goods = await stockShelves(pc, ['Amoxicillin', 'Bandage', 'Gauze', 'Paracetamol', 'Soap', 'Zinc'])
  const [amoxicillin, bandage, gauze, paracetamol, soap] = goods
  await openTill(pc)
  await sellDaily(pc, soap, 1)
  for (const [item, quantity] of [
    [amoxicillin, 4],
    [bandage, 15],
    [gauze, 30],
  ] as const) {
    await sell(pc, [{ ...item, quantity }])
  }
  const day = addCalendarDays(OPENING_DAY, 30)
  const ranking = { type: 'abc', day } as const
  const ranked = async (question: object) =>
    (await core.query({ ...ranking, ...question })).rows.map(({ name, rank, abc, value }) => [name, rank, abc, value])
  expect(await core.query(ranking)).toMatchObject({ total: 4, grandValue: 25_000, unknownCost: null })
  expect(await ranked({})).toEqual([
    ['Gauze', 1, 'A', 15_000],
    ['Bandage', 2, 'A', 7500],
    ['Amoxicillin', 3, 'B', 2000],
    ['Soap', 4, 'C', 500],
  ])
  expect(await ranked({ text: 'amox' })).toEqual([['Amoxicillin', 3, 'B', 2000]])
  expect(await ranked({ abc: 'A', sort: 'name', basis: 'margin' })).toEqual([
    ['Bandage', 2, 'A', 3000],
    ['Gauze', 1, 'A', 6000],
  ])

  // From now on a fifth is charged as tax. The second line comes back, and its own tax with it.
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: OPENING_DAY, tin: 'C1' })
  const { saleId } = await sell(pc, [
    { ...soap, quantity: 1 },
    { ...paracetamol, quantity: 12 },
  ])
  expect(await ranked({ text: 'para' })).toEqual([['Paracetamol', 3, 'A', 5000]])
  const lines = [{ line: 1, quantity: 6, restock: false }]
  await core.execute({
    type: 'returnSale',
    saleId,
    lines,
    approvalId: await pc.approve({ kind: 'return', saleId, lines }),
  })
  expect(await ranked({ text: 'para' })).toEqual([['Paracetamol', 3, 'B', 2499]])

  await pc.signIn('manager')
  expect((await core.query({ type: 'movers', day })).rows.map(({ name, rank }) => [name, rank])).toEqual([
    ['Gauze', { place: 1, of: 6 }],
  ])
  expect((await core.query({ type: 'movers', day, kind: 'slow' })).rows).toMatchObject([{ rank: { place: 6, of: 6 } }])
  expect(await core.query({ type: 'movers', day, text: 'zinc' })).toMatchObject({ total: 0 })
  expect((await core.query({ type: 'deadStock', day })).rows).toMatchObject([
    { name: 'Zinc', onHand: 1000, newerThan90Days: true },
  ])
  await pc.signIn('seller')
  await expect(core.query(ranking)).rejects.toThrow('This needs the "viewStockAnalytics" Permission.')
  await pc.close()
})
