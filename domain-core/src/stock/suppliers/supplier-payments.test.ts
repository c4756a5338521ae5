import { exchange, openStaffedPcs, openTill, type StaffedPc, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'

/** A supplier who is owed 1000 for a delivery. */
const openOwing = async (pc: StaffedPc): Promise<string> => {
  const { supplierId } = await pc.core.execute({ type: 'addSupplier', name: 'Osu' })
  const [gauze] = await stockShelves(pc, ['Gauze'], { quantity: 0 })
  const line = { ...gauze, quantity: 2, batchNumber: 'B1', expiry: '2028-01-31', costPerPack: 500 }
  const delivery = { supplierInvoiceNumber: 'Inv-É7', supplierId, onCredit: true, lines: [line] }
  await pc.core.execute({ type: 'recordDelivery', ...delivery })
  pc.clock.now += 1000
  return supplierId
}

const balanceAt = async ({ core }: StaffedPc, supplierId: string) =>
  (await core.query({ type: 'supplier', supplierId })).balance

test('cash from the till pays a supplier as an approved payout, or nothing happens', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const supplierId = await openOwing(pc)
  const pay = (more: object) =>
    core.execute({ type: 'recordSupplierPayment', supplierId, amount: 1000, method: 'till', ...more })
  const approve = (amount: number, reason = 'supplierPayment') => pc.approve({ kind: 'cashPayout', amount }, { reason })

  await expect(pay({ amount: 5000 })).rejects.toMatchObject({ code: 'noOpenTillSession' })
  const { tillSessionId } = await openTill(pc, 5000)
  const before = (await core.query({ type: 'entries' })).length
  for (const [more, code] of [
    [{}, 'invalidApproval'],
    [{ approvalId: await approve(900) }, 'invalidApproval'],
    [{ approvalId: await approve(1000, 'transport') }, 'invalidReason'],
    [{ approvalId: await approve(1001), amount: 1001 }, 'supplierPaymentTooLarge'],
  ] as const) {
    await expect(pay(more)).rejects.toMatchObject({ code })
  }
  const approvalId = await approve(1000)
  expect(await pay({ approvalId, reference: ' R1 ' })).toMatchObject({ balance: 0 })

  const recorded = (await core.query({ type: 'entries' })).slice(before)
  const written = recorded.filter(({ type }) => type !== 'protectedActionApproved')
  expect(written.map(({ type }) => type)).toEqual(['cashPayout', 'supplierPayment'])
  const [payout, payment] = written.map(({ payload }) => payload as { payoutId: string })
  expect(payout).toMatchObject({ tillSessionId, amount: 1000, approval: { approvalId } })
  expect(payment).toMatchObject({ tillSessionId, payoutId: payout!.payoutId, supplierName: 'Osu', reference: 'R1' })
  expect(await core.execute({ type: 'closeTillSession', countedCash: 4000 })).toMatchObject({ variance: 0 })
})

test('a payment is checked, and takes no more than is owed', async () => {
  const [pc] = await openStaffedPcs('a')
  const supplierId = await openOwing(pc)
  const pay = (more: object) =>
    pc.core.execute({ type: 'recordSupplierPayment', supplierId, amount: 1000, method: 'bank', ...more })
  for (const [more, refusal] of [
    [{ amount: 0 }, 'A Supplier Payment is a whole number of minor units above zero.'],
    [{ method: 'credit' }, 'A Supplier is paid from the till, in other cash, by MoMo or through the bank.'],
    [{ reference: 'a'.repeat(65) }, 'A reference is at most 64 characters.'],
    [{ supplierId: 'x' }, 'No Supplier x here.'],
    [{ amount: 1001 }, 'Osu is owed less than that.'],
  ] as const) {
    await expect(pay(more)).rejects.toThrow(refusal)
  }
  expect(await pay({})).toMatchObject({ payoutId: null, balance: 0 })
  await expect(pay({ amount: 1 })).rejects.toThrow('Osu is owed less than that.')
})

test('what is sent again, since nobody heard the answer, is paid or adjusted once', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const supplierId = await openOwing(pc)
  await openTill(pc, 5000)
  const pay = async (method: 'cash' | 'till', more: object = {}) => {
    const approvalId = await pc.approve({ kind: 'cashPayout', amount: 300 }, { reason: 'supplierPayment' })
    const payment = { supplierPaymentId: `form-${method}`, supplierId, amount: 300, method, approvalId, ...more }
    return core.execute({ type: 'recordSupplierPayment', ...payment })
  }
  const raise = async (amount: number) => {
    const action = { supplierId, amount }
    const approvalId = await pc.approve({ kind: 'supplierAdjustment', ...action }, { reason: 'correction' })
    return core.execute({ type: 'adjustSupplierBalance', adjustmentId: 'form', ...action, approvalId })
  }
  for (const deed of [() => pay('cash'), () => pay('till'), () => raise(50)]) expect(await deed()).toEqual(await deed())
  expect(await balanceAt(pc, supplierId)).toBe(450)
  const otherwise = { code: 'recordedOtherwise' }
  await expect(pay('cash', { amount: 200 })).rejects.toMatchObject(otherwise)
  await expect(pay('till', { supplierPaymentId: 'form' })).rejects.toMatchObject(otherwise)
  await expect(raise(60)).rejects.toMatchObject(otherwise)
  expect(await core.execute({ type: 'closeTillSession', countedCash: 4700 })).toMatchObject({ variance: 0 })
})

test('an approved adjustment puts right what is owed; only what is no opening balance is an exception', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const supplierId = await openOwing(pc)
  const adjust = async (amount: number, reason: string) => {
    const approvalId = await pc.approve({ kind: 'supplierAdjustment', supplierId, amount }, { reason })
    return core.execute({ type: 'adjustSupplierBalance', supplierId, amount, approvalId })
  }
  await expect(adjust(0, 'correction')).rejects.toThrow('An adjustment is a whole number of minor units, not zero.')
  await expect(adjust(5e12, 'correction')).rejects.toMatchObject({ code: 'invalidAmount' })
  await expect(adjust(-1, 'openingBalance')).rejects.toThrow('so it adds to the balance.')
  await expect(adjust(-1001, 'correction')).rejects.toThrow('Osu is owed less than that.')
  expect(await adjust(500, 'openingBalance')).toMatchObject({ balance: 1500 })
  expect(await adjust(-1500, 'correction')).toMatchObject({ balance: 0 })
  const raised = await pc.db.selectFrom('exceptions').selectAll().where('kind', 'like', 'supplier%').execute()
  expect(raised).toMatchObject([{ kind: 'supplierBalanceCorrection', amount: -1500, subject: 'Osu' }])

  const history = async (question: object) =>
    (await core.query({ type: 'supplierHistory', supplierId, ...question })).rows
  expect(await history({})).toMatchObject([
    {
      kind: 'adjustment',
      total: 1500,
      change: -1500,
      approval: { reason: 'correction', approvedByName: 'Ama Mensah' },
    },
    { kind: 'adjustment', total: 500, change: 500, staffName: 'Ama Mensah' },
    { kind: 'creditDelivery', total: 1000, change: 1000, invoiceNumber: 'Inv-É7', approval: null },
  ])
  expect(await history({ text: 'é7 INV', order: 'oldest', kind: 'creditDelivery' })).toHaveLength(1)
  expect(await history({ text: 'é7 x' })).toEqual([])
})

test('PCs apart that pay the same balance leave it below zero on both, from where it can be raised again', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const supplierId = await openOwing(a)
  await exchange(a, b)
  const payment = { supplierId, amount: 1000, method: 'cash' } as const
  for (const { core } of [a, b]) await core.execute({ type: 'recordSupplierPayment', ...payment })
  await exchange(a, b)
  await b.core.rebuildProjections()
  expect([await balanceAt(a, supplierId), await balanceAt(b, supplierId)]).toEqual([-1000, -1000])
  expect(await a.core.query({ type: 'suppliers', filter: 'owing' })).toMatchObject({ total: 0 })

  const action = { kind: 'supplierAdjustment', supplierId, amount: 400 } as const
  const approvalId = await a.approve(action, { reason: 'correction' })
  const adjusted = await a.core.execute({ type: 'adjustSupplierBalance', supplierId, amount: 400, approvalId })
  expect(adjusted.balance).toBe(-600)
})
