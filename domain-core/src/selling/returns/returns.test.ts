/*
 * Runs returns through the real commands of one PC with a fresh till, two stocked goods and a
 * credit account for each test. `buy` and `bringBack` do the selling and returning, the latter
 * asking for the approvals first. The tests then follow the money and the goods: what goes back on
 * the shelf, how a refund splits between cash and credit, how much repaid credit may leave the
 * till, and which returns are refused. A pack costs 500 throughout, and closing the till without
 * variance proves the cash sums.
 */
import { type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import type { ReturnedQuantity } from '../approvals/approval.ts'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods
let gauze: Goods
let creditAccountId: string

// What this returns is run by vitest after each test, so each PC is closed before the next test
// opens its own.
beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  creditAccountId = (await core.execute({ type: 'addCreditAccount', name: 'Osu' })).creditAccountId
  await openTill(pc)
  return () => pc.close()
})

/**
 * Pays `cash` first and leaves the rest on credit: 20 packs with 6000 in cash are 10000, of which
 * 4000 are owed.
 */
const buy = async (quantity: number, cash = 0) => {
  const onCredit = { method: 'credit', creditAccountId }
  const payments = cash > 0 ? [{ method: 'cash', amount: cash }, onCredit] : [onCredit]
  return (await sell(pc, [{ ...soap, quantity }], { payments })).saleId
}

/**
 * Refunding repaid credit in cash takes a second approval, for the same lines and the exact
 * amount. Without `inCash` the command gets no `repaidInCash` at all.
 */
const bringBack = async (saleId: string, lines: ReturnedQuantity[], inCash?: number) => {
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  const repaidInCash = inCash !== undefined && {
    amount: inCash,
    approvalId: await pc.approve({ kind: 'repaidCreditInCash', saleId, lines, amount: inCash }),
  }
  return core.execute({ type: 'returnSale', saleId, lines, approvalId, ...(repaidInCash && { repaidInCash }) })
}

const packs = (quantity: number, restock = true) => [{ line: 0, quantity, restock }]

test('goods go back to their batch or are written off, and cash comes out of the till that is open', async () => {
  const lines = [
    { ...soap, quantity: 3 },
    { ...gauze, quantity: 2 },
  ]
  const { saleId } = await sell(pc, lines)
  // Given out of the sale's order, to show that lines are matched by their number and not by their
  // place in the list.
  const returned = [
    { line: 1, quantity: 2, restock: false },
    { line: 0, quantity: 1, restock: true },
  ]
  expect(await bringBack(saleId, returned)).toMatchObject({
    returnNumber: 'KA-R000001',
    receiptNumber: 'KA-000001',
    total: 1500,
    cash: 1500,
    credit: 0,
    repaidInCash: 0,
    creditAccount: null,
  })
  const held = async (goods: Goods) => core.query({ type: 'stockItemQuantity', stockItemId: goods.stockItemId })
  // Both lose two packs: of three packs of soap one came back, and both packs of gauze were
  // written off.
  expect([await held(soap), await held(gauze)]).toEqual([980, 980])
  expect(await core.query({ type: 'stockItemBatches', stockItemId: soap.stockItemId })).toMatchObject({
    batches: [{ batchNumber: 'B1', quantity: 980 }],
  })
  // In the order of the sale's lines, so the soap comes first. Goods written off bring back none
  // of their cost.
  const costs = await pc.db.selectFrom('fact_return_lines').select(['cost_rate', 'cost_back']).orderBy('line').execute()
  expect(costs).toEqual([
    { cost_rate: 30_000_000, cost_back: 300 },
    { cost_rate: 30_000_000, cost_back: 0 },
  ])
  // The refused attempt uses up no number, as the next return is the second.
  await expect(bringBack(saleId, packs(3))).rejects.toThrow('Only 2 of that line of KA-000001 can still be returned.')
  expect(await bringBack(saleId, packs(2))).toMatchObject({ returnNumber: 'KA-R000002' })
  await expect(bringBack(saleId, packs(1))).rejects.toThrow('That line of KA-000001 is returned already.')
  // The sale cannot be voided once something of it was returned, and this is refused as early as
  // the approval.
  const voids = pc.approve({ kind: 'void', saleId })
  await expect(voids).rejects.toMatchObject({ code: 'saleReturned' })
  // The sale brought in 2500, and the returns paid out 1500 and 1000, so the till holds what it
  // was opened with.
  expect(await core.execute({ type: 'closeTillSession', countedCash: 10_000 })).toMatchObject({ variance: 0 })
})

test('what was bought on credit comes off the account, and in cash only as far as it was repaid', async () => {
  const repay = (amount: number) => core.execute({ type: 'recordRepayment', creditAccountId, amount, method: 'cash' })
  const saleId = await buy(20, 6000)
  // Nothing has been repaid yet, so not even 1 can be paid out in cash.
  await expect(bringBack(saleId, packs(1), 1)).rejects.toMatchObject({ code: 'nothingRepaid' })
  await repay(3000)
  // The account owes 1000 of 4000; 14 packs are 7000.
  await expect(bringBack(saleId, packs(14), 3001)).rejects.toMatchObject({ code: 'repaidInCashTooLarge' })
  // Of the 7000, first 4000 go against the credit and 3000 are cash. Paying 2500 of the credit in
  // cash makes 5500 and 1500. The account owed 1000, so taking off 1500 leaves -500.
  expect(await bringBack(saleId, packs(14), 2500)).toMatchObject({
    total: 7000,
    cash: 5500,
    credit: 1500,
    repaidInCash: 2500,
    creditAccount: { name: 'Osu', balance: -500 },
  })
  // All of its credit is back by now.
  expect(await bringBack(saleId, packs(1))).toMatchObject({ cash: 500, credit: 0, creditAccount: null })

  const amount = -400
  const approvalId = await pc.approve({ kind: 'creditAdjustment', creditAccountId, amount })
  await core.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
  // Of the 3000 repaid 2500 were paid out again, and nobody paid the 400 that were written off.
  await expect(bringBack(await buy(1), packs(1), 101)).rejects.toMatchObject({ code: 'repaidInCashTooLarge' })
  // 10000 at the start, 6000 from the sale and 3000 repaid make 19000; 5500 and 500 went out
  // again, which leaves 13000.
  expect(await core.execute({ type: 'closeTillSession', countedCash: 13_000 })).toMatchObject({ variance: 0 })
  const money = pc.db.selectFrom('exceptions').where('category', '=', 'money')
  const raised = await money.select(['kind', 'amount']).orderBy('position').execute()
  // Only returns that went through are here. The return's own exception comes before that of its
  // cash part, in the order of their entries.
  expect(raised).toEqual([
    { kind: 'return', amount: 7000 },
    { kind: 'repaidCreditInCash', amount: 2500 },
    { kind: 'return', amount: 500 },
  ])
})

test('a return is refused until it fits its sale, and uses up no number and no approval', async () => {
  const { saleId } = await sell(pc, [{ ...soap, quantity: 3 }])
  const lines = packs(2)
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  const refusals: [object, string][] = [
    [{ saleId: 'x' }, 'No Sale x.'],
    [{ lines: [] }, 'A Return takes back at least one line.'],
    [{ lines: [{ line: 1, quantity: 1, restock: true }] }, 'Each line returned is a line of the Sale, once.'],
    [{ lines: [...lines, ...lines] }, 'Each line returned is a line of the Sale, once.'],
    [{ lines: packs(0.5) }, 'Quantities are whole numbers above zero.'],
    [{ lines: [{ line: 0, quantity: 1 }] }, 'Say whether each line goes back into stock or is written off.'],
    [{ lines: packs(1) }, "This needs an approver's name, PIN and reason first."],
    [{ repaidInCash: { amount: 1, approvalId } }, 'None of this refund is credit the account has already repaid'],
  ]
  // Lays each change over a request that would succeed, so that the change alone causes the
  // refusal. The cast lets wrongly formed requests past the type checker.
  const give = (change: object) => core.execute({ type: 'returnSale', saleId, lines, approvalId, ...change } as never)
  for (const [change, message] of refusals) await expect(give(change), message).rejects.toThrow(message)
  // The same approval still works after all those refusals, and the return gets the first number.
  expect(await give({})).toMatchObject({ returnNumber: 'KA-R000001' })

  const voided = (await sell(pc, [{ ...soap, quantity: 1 }])).saleId
  await core.execute({
    type: 'voidSale',
    saleId: voided,
    approvalId: await pc.approve({ kind: 'void', saleId: voided }),
  })
  await expect(bringBack(voided, packs(1))).rejects.toThrow(
    'Sale KA-000002 is Voided, so nothing of it can be returned.',
  )
})

test('nothing of a sale is refunded until it is known how it was paid', async () => {
  const saleId = await buy(2, 300)
  const approvalId = await pc.approve({ kind: 'return', saleId, lines: packs(1) })
  const give = () => core.execute({ type: 'returnSale', saleId, lines: packs(1), approvalId })
  const onCredit = pc.db.selectFrom('sale_payments').selectAll().where('method', '=', 'credit')
  const [payment] = await onCredit.execute()
  // Removing the row stands for a payment that has not arrived: 700 of the 1000 are then
  // unaccounted for, and it cannot be told how to split a refund.
  await pc.db.deleteFrom('sale_payments').where('method', '=', 'credit').execute()
  expect(await core.query({ type: 'saleToReturn', saleId })).toMatchObject({ paymentHere: false })
  await expect(give()).rejects.toMatchObject({ code: 'salePaymentNotHere' })
  await pc.db.insertInto('sale_payments').values(payment!).execute()
  // With the payment back, the approval from before the refusal is still good. All 500 fit into
  // the 700 bought on credit, so no cash is paid.
  expect(await give()).toMatchObject({ cash: 0, credit: 500 })
})

test('what was repaid is paid out in cash once', async () => {
  const repay = () => core.execute({ type: 'recordRepayment', creditAccountId, amount: 1000, method: 'cash' })
  const first = await buy(2)
  await repay()
  const second = await buy(2)
  // 1000 are owed for the second: nothing of the first's refund is free.
  await expect(bringBack(first, packs(2), 1000)).rejects.toMatchObject({ code: 'nothingRepaid' })
  await repay()
  // The second repayment brings the account to 0, so the first sale's 1000 are free to be paid
  // out.
  expect(await bringBack(first, packs(2), 1000)).toMatchObject({ cash: 1000, credit: 0 })
  // This pays out the second 1000. Both repayments are now used up.
  expect(await bringBack(second, packs(2), 1000)).toMatchObject({ cash: 1000, credit: 0 })

  // Of a third nothing was repaid, though 2000 once were.
  const third = await buy(2)
  const amount = -1000
  const approvalId = await pc.approve({ kind: 'creditAdjustment', creditAccountId, amount })
  await core.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
  // The adjustment brings the account to 0 without anyone paying. A balance of nothing owed is not
  // enough: the money must have been repaid and not yet paid out.
  await expect(bringBack(third, packs(2), 1000)).rejects.toMatchObject({ code: 'nothingRepaid' })
})
