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

const DAY = 86_400_000
const OPENING_DAY = dateOfUtc(OPENING_TIME)

const takeBack = async (pc: StaffedPc, saleId: string, quantity: number, restock: boolean) => {
  const lines = [{ line: 0, quantity, restock }]
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  await pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
}

/** Four months of a few things that run out again and again. */
const tradeAtRandom = async (pc: StaffedPc, goods: readonly Goods[]) => {
  const chance = chanceOf(34)
  const sold: string[] = []
  await openTill(pc)
  for (let step = 0; step < 700; step++) {
    pc.clock.now += chance.below(DAY / 3)
    const item = chance.pick(goods)
    const quantity = 1 + chance.below(3)
    const earlier = sold.splice(chance.below(sold.length), 1)[0]
    const happens = chance.below(20)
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
  // So many that what they sold is found by time.
  await stockShelves(
    pc,
    Array.from({ length: 200 }, (_, at) => `Thing ${at}`),
    { quantity: 0 },
  )
  await tradeAtRandom(pc, goods)
  const entries = await core.query({ type: 'entries' })
  const end = daysBetween(OPENING_DAY, dateOfUtc(pc.clock.now))
  expect(end).toBeGreaterThan(100)
  for (const after of [5, 40, 89, 90, end - 1, end, end + 30]) {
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
