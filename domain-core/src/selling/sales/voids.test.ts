import {
  hearInEveryOrder,
  openPc,
  openStaffedPcs,
  openTill,
  type StaffedPc,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

const voidSale = async (pc: StaffedPc, saleId: string) => {
  const approvalId = await pc.approve({ kind: 'void', saleId })
  return pc.core.execute({ type: 'voidSale', saleId, approvalId })
}

test('a voided sale gives back its stock, its cash and what went on credit, and keeps its place in the list', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  const account = await core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic' })
  await openTill(pc, 0)
  const lines = [
    { ...soap, quantity: 2 },
    { ...gauze, quantity: 1 },
  ]
  const payments = [{ method: 'cash', amount: 900 } as const, { method: 'credit', ...account } as const]
  const { saleId, receiptNumber } = await sell(pc, lines, { payments })
  await sell(pc, [{ ...soap, quantity: 1 }])
  expect(await voidSale(pc, saleId)).toMatchObject({ receiptNumber, cashRefunded: 900, creditReversed: 600 })

  expect(await core.query({ type: 'stockItemQuantity', ...soap })).toBe(990)
  expect(await core.query({ type: 'stockItemQuantity', ...gauze })).toBe(1000)
  const held = await pc.db.selectFrom('batch_quantities').select('quantity').orderBy('quantity').execute()
  expect(held).toEqual([{ quantity: 990 }, { quantity: 1000 }])
  expect(await pc.db.selectFrom('credit_balances').select('balance').execute()).toEqual([{ balance: 0 }])
  const { rows } = await core.query({ type: 'tillSales', filter: 'voided', text: 'hill' })
  expect(rows).toMatchObject([
    {
      saleId,
      cash: 900,
      momo: 0,
      credit: 600,
      creditAccountName: 'Hill Top Clinic',
      staffName: 'Ama Mensah',
      lines: [{ name: 'Soap', quantity: 2, lineTotal: 1000, priceChanged: false }, { name: 'Gauze' }],
      voided: { approval: { approvedByName: 'Ama Mensah' } },
    },
  ])
  await expect(voidSale(pc, saleId)).rejects.toMatchObject({ code: 'saleAlreadyVoided' })
  expect(await core.query({ type: 'tillSession' })).toMatchObject({ saleCount: 2 })
  expect(await core.execute({ type: 'closeTillSession', countedCash: 500 })).toMatchObject({ variance: 0 })
  await pc.close()
})

test('only a sale of the till that is open here can be voided', async () => {
  const [pc] = await openStaffedPcs('a')
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  const { saleId, receiptNumber } = await sell(pc, [{ ...soap, quantity: 1 }])
  await pc.core.execute({ type: 'closeTillSession', countedCash: 0 })
  await pc.signIn('owner')
  await expect(voidSale(pc, 'none')).rejects.toThrow('No Sale none.')
  await expect(voidSale(pc, saleId)).rejects.toMatchObject({ code: 'noOpenTillSession' })
  await openTill(pc)
  await expect(voidSale(pc, saleId)).rejects.toThrow(
    `Sale ${receiptNumber} isn't in the Till Session open on this PC, so it can't be Voided.`,
  )
  await pc.close()
})

test('of two voids of a sale the earlier stands, in whatever order they and the sale come', async () => {
  const pc = await openPc()
  const approval = {
    approvalId: 'x',
    requestedBy: 'a',
    approvedBy: 'ama',
    approvedAt: 1,
    reason: 'wrongItem',
    note: null,
  }
  const line = { stockItemId: 'soap', packLevel: 'strip', quantity: 1, baseUnitsPerPack: 10, baseUnitQuantity: 10 }
  const sale = {
    saleId: 'sale',
    receiptSequence: 1,
    receiptNumber: 'A-1',
    currency: 'GHS',
    total: 500,
    lines: [{ ...line, unitPrice: 500, lineTotal: 500, batchId: 'batch' }],
  }
  const payment = { paymentId: 'paid', method: 'credit', amount: 500 }
  const undone = (voidId: string, creditAccountId: string) => ({
    type: 'saleVoided',
    version: 2,
    payload: {
      voidId,
      saleId: 'sale',
      tillSessionId: 'till',
      receiptNumber: 'A-1',
      total: 500,
      approval,
      stock: [{ stockItemId: 'soap', batchId: 'batch', baseUnitQuantity: 10 }],
      payments: [{ ...payment, creditAccountId }],
    },
  })
  await hearInEveryOrder(
    pc,
    [
      { pc: 'a', at: 0, does: { type: 'sale', version: 6, payload: sale } },
      { pc: 'b', at: 5, does: undone('later', 'clinic') },
      { pc: 'c', at: 4, does: undone('earlier', 'school') },
    ],
    async () => {},
  )
  expect(await pc.db.selectFrom('sale_voids').select('void_id').execute()).toEqual([{ void_id: 'earlier' }])
  expect(await pc.db.selectFrom('stock_item_quantities').select('quantity').execute()).toEqual([{ quantity: 0 }])
  const balances = await pc.db.selectFrom('credit_balances').select(['credit_account_id', 'balance']).execute()
  expect(balances).toEqual([{ credit_account_id: 'school', balance: -500 }])
  await pc.close()
})
