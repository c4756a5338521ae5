/*
 * Tests credit at the counter through the commands: selling up to the limit and past it, repaying
 * into the till, and adjusting a balance. The tests share one set-up, an account with a limit of
 * 1000 and soap that sells for 500, so two soaps reach the limit exactly. Balances build up from
 * step to step within a test, so the order of the steps matters.
 */
import { type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods
let creditAccountId: string

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap] = await stockShelves(pc, ['Soap'])
  ;({ creditAccountId } = await core.execute({
    type: 'addCreditAccount',
    name: 'Hill Top',
    tin: 'c1',
    creditLimit: 1000,
  }))
  // Vitest runs a function returned from `beforeEach` after the test, which closes the PC.
  return () => pc.close()
})

/**
 * One soap puts 500 on the account.
 */
const buy = (quantity: number, overLimitApprovalId: string | null = null) =>
  sell(pc, [{ ...soap, quantity }], { payments: [{ method: 'credit', creditAccountId, overLimitApprovalId }] })

/**
 * `more` is spread last, so a method given there replaces cash.
 */
const repay = (amount: number, more: { method?: 'cash' | 'momo'; reference?: string } = {}) =>
  core.execute({ type: 'recordRepayment', creditAccountId, amount, method: 'cash', ...more })

test('credit is given up to the limit, and beyond it with an approval for that very amount', async () => {
  await openTill(pc)
  // Nothing is owed yet, and 0 + 1000 is not above 1000, so there is nothing to approve.
  await expect(pc.approve({ kind: 'overCreditLimit', creditAccountId, amount: 1000 })).rejects.toMatchObject({
    code: 'withinCreditLimit',
    message: 'That keeps Hill Top within their credit limit.',
  })
  expect((await buy(2)).creditAccount).toEqual({ creditAccountId, name: 'Hill Top', tin: 'C1', balance: 1000 })
  await expect(buy(1)).rejects.toMatchObject({
    code: 'overCreditLimit',
    message: 'This takes Hill Top over their credit limit: a manager must approve.',
  })
  // This can be asked for now, because 1000 is owed and 500 more goes over the limit.
  const approvalId = await pc.approve({ kind: 'overCreditLimit', creditAccountId, amount: 500 })
  // Two soaps make 1000, but the approval is for 500. The refusal does not use it up: the next
  // sale spends it, and the one after that finds it spent.
  await expect(buy(2, approvalId)).rejects.toMatchObject({ code: 'invalidApproval' })
  expect((await buy(1, approvalId)).creditAccount).toMatchObject({ balance: 1500 })
  await expect(buy(1, approvalId)).rejects.toMatchObject({ code: 'invalidApproval' })

  const { staffMemberId } = pc.people.owner
  const flagged = await pc.db
    .selectFrom('exceptions')
    .select(['kind', 'amount', 'subject', 'staff_member_id'])
    .execute()
  // The sale over the limit is flagged with the amount of the sale that was approved.
  expect(flagged).toContainEqual({
    kind: 'overCreditLimit',
    amount: 500,
    subject: 'Hill Top',
    staff_member_id: staffMemberId,
  })
  const account = await core.query({ type: 'creditAccount', creditAccountId })
  // Over the limit, yet not blocked: the excess was approved.
  expect(account).toMatchObject({ balance: 1500, overLimit: true, blocked: false, lastUsedAt: pc.clock.now })

  // A role that may sell but not on credit. This sale would go over the limit too, but the
  // permission is checked first, so the message is about that.
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Cashier', permissions: ['sell'] })
  await core.execute({ type: 'setStaffRoles', staffMemberId: pc.people.seller.staffMemberId, roleIds: [roleId] })
  await pc.signIn('seller')
  await expect(buy(1)).rejects.toMatchObject({ message: "You don't have permission to sell on credit." })
})

test('a repayment goes into the open till, and is no more than what is owed', async () => {
  // Nothing is owed either, but the till session is looked for before the amount is compared with
  // the balance.
  await expect(repay(1)).rejects.toMatchObject({ code: 'noOpenTillSession' })
  await openTill(pc)
  await buy(2)
  // The account owes 1000, so 1001 is one too many. The cast lets a method through that the types
  // forbid. None of these moves the balance, as the 800 left after the next repayment shows.
  for (const [asked, code] of [
    [repay(0), 'invalidAmount'],
    [repay(1.5), 'invalidAmount'],
    [repay(1001), 'repaymentTooLarge'],
    [repay(1, { method: 'credit' as 'cash' }), 'unsupportedPaymentMethod'],
    [repay(1, { method: 'momo', reference: 'x'.repeat(65) }), 'invalidMomoReference'],
  ] as const) {
    await expect(asked).rejects.toMatchObject({ code })
  }
  pc.clock.now += 1000
  // A reference given with cash is dropped.
  expect(await repay(200, { reference: 'passed over' })).toMatchObject({ balance: 800 })
  // A blank reference is stored as null, and the next one loses the spaces around it. The three
  // repayments make 200 + 200 + 600 = 1000, so after them not even 1 can be repaid.
  await repay(200, { method: 'momo', reference: ' ' })
  await repay(600, { method: 'momo', reference: ' MP 77 ' })
  await expect(repay(1)).rejects.toMatchObject({ message: 'Hill Top owes less than that.' })

  const listed = async (question: object) => {
    const { rows, ...page } = await core.query({ type: 'tillRepayments', ...question })
    return { ...page, rows: rows.map(({ amount, reference }) => [amount, reference]) }
  }
  // Two repayments are of 200, so the page ends between equal amounts. The next page must give the
  // other one, neither skipping it nor repeating the first.
  const first = await listed({ sort: 'amount', limit: 2 })
  expect(first).toMatchObject({
    total: 3,
    rows: [
      [600, 'MP 77'],
      [200, null],
    ],
  })
  expect(await listed({ sort: 'amount', after: first.next })).toMatchObject({ next: null, rows: [[200, null]] })
  expect((await listed({ text: 'p 77' })).total).toBe(1)
  // The middle of a word in the customer's name finds nothing.
  expect((await listed({ text: 'ill' })).total).toBe(0)
  expect((await listed({ text: 'hill ensah' })).total).toBe(3)
  expect((await listed({ filter: 'cash' })).total).toBe(1)

  await core.execute({ type: 'closeTillSession', countedCash: 10_200 })
  await pc.signIn('owner')
  // The till session is closed, so the list is empty for the owner.
  expect(await listed({})).toEqual({ rows: [], next: null, total: 0 })
  await expect(listed({ after: '[1]' })).rejects.toMatchObject({ message: "That isn't a page of this list." })
})

test('an approved adjustment moves a balance either way, also below zero, and stands in its history', async () => {
  // Asks for an approval and spends it at once. `approved` differs from `amount` in the case where
  // the two must not match.
  const adjust = async (amount: number, approved = amount) => {
    const approvalId = await pc.approve({ kind: 'creditAdjustment', creditAccountId, amount: approved })
    return core.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
  }
  await openTill(pc)
  await buy(1)
  // 500 - 700 = -200, and the 50 after it makes -150. An adjustment may leave the customer in
  // credit.
  expect(await adjust(-700)).toMatchObject({ balance: -200 })
  expect(await adjust(50)).toMatchObject({ balance: -150 })
  // The sign is part of what was approved: 100 does not cover -100.
  await expect(adjust(-100, 100)).rejects.toMatchObject({ code: 'invalidApproval' })
  await expect(adjust(0)).rejects.toMatchObject({
    message: 'An adjustment is a whole number of minor units, not zero.',
  })
  // With -150 on the account nothing is owed, so even the smallest repayment is too large.
  await expect(repay(1)).rejects.toMatchObject({ code: 'repaymentTooLarge' })

  const history = (question: object) => core.query({ type: 'creditAccountHistory', creditAccountId, ...question })
  const { rows } = await history({})
  // The newest comes first, and the sale alone has a receipt number.
  expect(rows.map(({ kind, amount, receiptNumber, staffName }) => [kind, amount, receiptNumber, staffName])).toEqual([
    ['adjustment', 50, null, 'Ama Mensah'],
    ['adjustment', -700, null, 'Ama Mensah'],
    ['sale', 500, 'KA-000001', 'Ama Mensah'],
  ])
  expect(rows[0]!.approval).toMatchObject({ reason: 'other', requestedByName: 'Ama Mensah' })
  expect((await history({ text: 'ka 01' })).rows).toMatchObject([{ kind: 'sale' }])
  await expect(history({ kind: '' })).rejects.toMatchObject({ message: 'No such kind of movement.' })

  // Whatever the records say that they owe, the customer at the counter can buy.
  for (const times of [1, 2]) expect(await adjust(1e12)).toMatchObject({ balance: times * 1e12 - 150 })
  const approvalId = await pc.approve({ kind: 'overCreditLimit', creditAccountId, amount: 500 })
  // 2e12 - 150 + 500 = 2e12 + 350.
  expect((await buy(1, approvalId)).creditAccount).toMatchObject({ balance: 2e12 + 350 })
})
