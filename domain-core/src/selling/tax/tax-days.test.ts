import { exchange, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'

const HOUR = 3_600_000

const takeBack = async (pc: StaffedPc, saleId: string, quantity: number) => {
  const lines = [{ line: 0, quantity, restock: true }]
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  return pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
}

test('each day counts what was charged on it, less what came back on it, up to what its sale held', async () => {
  const [pc, other] = await openStaffedPcs('ka', 'ot')
  const { core } = pc
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 9 }])
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C1' })
  const buyer = { name: 'Osu Clinic', tin: 'C7' }
  const { saleId } = await sell(pc, [{ ...soap, quantity: 3 }], { buyer })
  const voided = (await sell(pc, [{ ...soap, quantity: 1 }])).saleId
  await core.execute({
    type: 'voidSale',
    saleId: voided,
    approvalId: await pc.approve({ kind: 'void', saleId: voided }),
  })
  await exchange(pc, other)
  // On PCs apart, the day after, both take two of the three back.
  await openTill(other)
  for (const [at, back] of [pc, other].entries()) {
    back.clock.now += 16 * HOUR + at
    await takeBack(back, saleId, 2)
  }
  await exchange(pc, other)

  const days = { type: 'taxDays', from: '2026-09-01', to: '2026-09-03' } as const
  const levies = (vat: number, nhil: number, getfund: number) => [
    { code: 'vat', amount: vat },
    { code: 'nhil', amount: nhil },
    { code: 'getfund', amount: getfund },
  ]
  const first = { sales: 1, returns: 0, taxable: 1500, exempt: 0, tax: 250, net: 1250, levies: levies(188, 31, 31) }
  const second = {
    sales: 0,
    returns: 2,
    taxable: -1500,
    exempt: 0,
    tax: -250,
    net: -1250,
    levies: levies(-188, -31, -31),
  }
  const third = { sales: 0, returns: 0, taxable: 0, exempt: 0, tax: 0, net: 0, levies: levies(0, 0, 0) }
  expect(await core.query({ ...days, limit: 2 })).toEqual({
    rows: [
      { date: '2026-09-01', ...first },
      { date: '2026-09-02', ...second },
    ],
    next: '2026-09-03',
    total: 3,
  })
  const last = { rows: [{ date: '2026-09-03', ...third }], next: null, total: 3 }
  expect(await core.query({ ...days, after: '2026-09-03' })).toEqual(last)

  const documents = async (kind: 'sale' | 'return') => core.query({ ...days, type: 'taxDocuments', kind, limit: 1 })
  expect(await documents('sale')).toMatchObject({
    rows: [{ number: 'KA-000002', saleReceiptNumber: null, date: '2026-09-01', time: '08:00', buyer, taxable: 1500 }],
    next: null,
    total: 1,
  })
  const returns = await documents('return')
  const back = { number: 'KA-R000001', saleReceiptNumber: 'KA-000002', date: '2026-09-02', buyer, taxable: -1000 }
  expect(returns).toMatchObject({ rows: [back], total: 2 })
  const { rows } = await core.query({ ...days, type: 'taxDocuments', kind: 'return', after: returns.next })
  expect(rows).toMatchObject([{ number: 'OT-R000001', taxable: -500 }])

  const refusals: [object, string][] = [
    [{ from: '2026-9-1' }, 'An export runs from one calendar day to another, written YYYY-MM-DD.'],
    [{ from: '2026-09-04' }, "An export's last day can't be before its first."],
    [{ from: '2016-08-26' }, 'An export covers ten years at most.'],
    [{ after: '2026-09-01' }, "That isn't a page of this list."],
    [{ type: 'taxDocuments', kind: 'void' }, 'No such kind.'],
  ]
  for (const [change, message] of refusals) {
    await expect(core.query({ ...days, ...change } as never), message).rejects.toThrow(message)
  }
  expect(await core.query({ ...days, from: '2016-08-27' })).toMatchObject({ total: 3660 })
  await pc.signIn('seller')
  await expect(core.query(days)).rejects.toMatchObject({ code: 'notPermitted' })
  for (const { close } of [pc, other]) await close()
})
