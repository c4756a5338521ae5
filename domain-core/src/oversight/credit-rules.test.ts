import {
  creditDeeds,
  exchange,
  type Happening,
  hearInEveryOrder,
  openForTrade,
  openPc,
  openStaffedPcs,
  openTill,
  runRandomPharmacy,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

const MINUTE = 60_000

type Does = Happening['does']

const account = { creditAccountId: 'osu', name: 'Osu', tin: null }

const added = (creditLimit: number): Does => ({
  type: 'creditAccountAdded',
  version: 1,
  payload: { ...account, businessId: 'b', homePharmacyId: 'p', phone: null, creditLimit },
})

const limited = (creditLimit: number | null): Does => ({
  type: 'creditAccountChanged',
  version: 2,
  payload: { creditAccountId: 'osu', creditLimit },
})

const approval = { approvalId: 'x', requestedBy: 'a', approvedBy: 'a', approvedAt: 1, reason: 'other', note: 'x' }

const sold = (paymentId: string, amount: number, overLimit: object | null = null): Does => ({
  type: 'salePayment',
  version: 3,
  payload: {
    paymentId,
    saleId: `sale ${paymentId}`,
    method: 'credit',
    amount,
    tendered: amount,
    change: 0,
    credit: { ...account, creditLimit: 100, balanceBefore: 0, overLimit },
  },
})

const repaid = (amount: number): Does => ({
  type: 'repayment',
  version: 1,
  payload: {
    repaymentId: `back ${amount}`,
    creditAccountId: 'osu',
    tillSessionId: 't',
    amount,
    method: 'cash',
    reference: null,
  },
})

/** An account with a limit of 100 that owes 60. Then two PCs that are apart sell to it. */
const start: Happening[] = [
  { pc: 'a', at: 0, does: added(100) },
  { pc: 'a', at: 1, does: sold('first', 60) },
]
const apart: Happening[] = [
  ...start,
  { pc: 'a', at: 10, does: sold('at a', 30) },
  { pc: 'b', at: 11, saw: [], does: sold('at b', 30) },
]

test.each<[what: string, happenings: Happening[], over: Record<string, number>, blocked: boolean]>([
  ['the later takes it over its limit', apart, { 'sale at b': 20 }, true],
  ['a repayment brings it back', [...apart, { pc: 'c', at: 12, does: repaid(20) }], { 'sale at b': 20 }, false],
  ['one that leaves it over does not', [...apart, { pc: 'c', at: 12, does: repaid(19) }], { 'sale at b': 20 }, true],
  ['a repayment made before it leaves room', [...apart, { pc: 'c', at: 5, does: repaid(20) }], {}, false],
  ['another limit brings it back', [...apart, { pc: 'c', at: 12, does: limited(null) }], { 'sale at b': 20 }, false],
  [
    'what was approved never blocks',
    [...start, { pc: 'a', at: 10, does: sold('at a', 30) }, { pc: 'b', at: 11, does: sold('at b', 30, approval) }],
    {},
    false,
  ],
  [
    'a limit holds that was set knowing of one by a fast clock',
    [
      ...start,
      { pc: 'b', at: 90, does: limited(500) },
      { pc: 'c', at: 5, saw: ['a', 'b'], does: limited(70) },
      { pc: 'a', at: 100, does: sold('at a', 20) },
    ],
    { 'sale at a': 10 },
    true,
  ],
  [
    'a limit given by a fast clock holds from the beginning',
    [
      { pc: 'b', at: 90, does: added(50) },
      { pc: 'a', at: 5, saw: ['b'], does: sold('at a', 60) },
    ],
    { 'sale at a': 10 },
    true,
  ],
])('credit given apart, heard of in any order: %s', async (_, happenings, over, blocked) => {
  const pc = await openPc('listener')
  await hearInEveryOrder(pc, happenings, async order => {
    const flags = await pc.db
      .selectFrom('exceptions')
      .select(['sale_id', 'amount', 'subject'])
      .where('kind', '=', 'creditOvershoot')
      .execute()
    const expected = Object.entries(over).map(([sale_id, amount]) => ({ sale_id, amount, subject: 'Osu' }))
    expect(flags, order).toEqual(expected)
    const blocks = await pc.db.selectFrom('credit_blocks').select('until').where('until', '=', '~').execute()
    expect(blocks.length, order).toBe(blocked ? 1 : 0)
  })
  await pc.close()
})

test('a blocked account gets no credit until a repayment brings it back within its limit', async () => {
  const pcs = await openStaffedPcs('a', 'b')
  const [a, b] = pcs
  const [soap] = await stockShelves(a, ['Soap'])
  const { creditAccountId } = await a.core.execute({ type: 'addCreditAccount', name: 'Osu', creditLimit: 1000 })
  await exchange(a, b)
  const buy = (pc: (typeof pcs)[number], quantity: number) =>
    sell(pc, [{ ...soap, quantity }], { payments: [{ method: 'credit', creditAccountId, overLimitApprovalId: 'x' }] })
  for (const pc of pcs) {
    await openTill(pc)
    await buy(pc, 2)
  }
  await exchange(a, b)
  for (const { core } of pcs) {
    const shown = await core.query({ type: 'creditAccount', creditAccountId })
    expect(shown).toMatchObject({ balance: 2000, overLimit: true, blocked: true })
  }
  await expect(buy(a, 1)).rejects.toMatchObject({ code: 'creditBlocked' })
  const repay = (amount: number) => a.core.execute({ type: 'recordRepayment', creditAccountId, amount, method: 'cash' })
  await repay(999)
  await expect(buy(a, 1)).rejects.toMatchObject({ code: 'creditBlocked' })
  await repay(501)
  expect((await buy(a, 1)).creditAccount).toMatchObject({ balance: 1000 })
  await Promise.all(pcs.map(pc => pc.close()))
})

test('who sold on credit after losing the right to, on a PC that had not heard of it, is flagged for the payment', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { staffMemberId } = a.people.seller
  const [soap] = await stockShelves(a, ['Soap'])
  const { creditAccountId } = await a.core.execute({ type: 'addCreditAccount', name: 'Osu' })
  await exchange(a, b)
  const { roleId } = await a.core.execute({ type: 'defineRole', name: 'Cashier', permissions: ['sell'] })
  await a.core.execute({ type: 'setStaffRoles', staffMemberId, roleIds: [roleId] })
  b.clock.now += MINUTE
  await b.signIn('seller')
  await openTill(b)
  await sell(b, [{ ...soap, quantity: 1 }])
  await sell(b, [{ ...soap, quantity: 1 }], { payments: [{ method: 'credit', creditAccountId }] })
  await exchange(a, b)
  for (const { db } of [a, b]) {
    const flags = db.selectFrom('exceptions').select(['staff_member_id', 'subject', 'detail'])
    expect(await flags.where('kind', '=', 'actionAfterRemoval').execute()).toEqual([
      { staff_member_id: staffMemberId, subject: 'salePayment', detail: 'sellOnCredit' },
    ])
  }
  await Promise.all([a, b].map(pc => pc.close()))
})

test.each([1, 2, 3, 4])('PCs with clocks far apart agree on what is owed and who is blocked (seed %d)', async seed => {
  await runRandomPharmacy({ seed, deeds: creditDeeds, start: openForTrade })
})
