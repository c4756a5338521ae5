import { type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods
let gauze: Goods

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  await openTill(pc)
  await pc.signIn('seller')
  return () => pc.close()
})

const quantityOf = ({ stockItemId }: Goods) => core.query({ type: 'stockItemQuantity', stockItemId })

test('a sale is numbered, taxed, paid and out of stock at once', async () => {
  const lines = [
    { ...soap, quantity: 2 },
    { ...gauze, packLevel: ' Strips ', quantity: 1, entered: 'scan' },
  ]
  const sale = await sell(pc, lines, { payments: [{ method: 'cash', tendered: 2000 }] })
  expect(sale).toEqual({
    saleId: sale.saleId,
    receiptNumber: 'KA-000001',
    total: 1500,
    change: 500,
    oversold: [],
    creditAccount: null,
    dispensing: null,
  })
  expect([await quantityOf(soap), await quantityOf(gauze)]).toEqual([980, 990])
  expect((await sell(pc, lines)).receiptNumber).toBe('KA-000002')
})
