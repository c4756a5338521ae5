import { exchange, openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { ExceptionsQuestion } from './exception-reads.ts'

test('what somebody should look at is listed, found and counted until it is seen', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { core } = a
  const ask = (question: ExceptionsQuestion) => core.query({ type: 'exceptions', ...question })
  const kinds = async (question: ExceptionsQuestion) => (await ask(question)).rows.map(({ kind }) => kind)

  const [soap] = await stockShelves(a, ['Ɔpoku Soap'], { quantity: 1 })
  await openTill(a)
  for (const [amount, note] of [
    [2000, 'Taxi 100% there'],
    [500, 'TAXI back'],
  ] as const) {
    const approvalId = await a.approve({ kind: 'cashPayout', amount }, { reason: 'transport', note })
    await core.execute({ type: 'recordCashPayout', amount, approvalId })
  }
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Clinic', creditLimit: 100 })
  const overLimitApprovalId = await a.approve({ kind: 'overCreditLimit', creditAccountId, amount: 500 })
  const payments = [{ method: 'credit', creditAccountId, overLimitApprovalId }] as const
  const { receiptNumber } = await sell(a, [{ ...soap, quantity: 1 }], { payments: [...payments] })
  await core.execute({ type: 'closeTillSession', countedCash: 4500 })
  await a.signIn('owner')

  expect(await kinds({ category: 'money', sort: 'amount' })).toEqual([
    ...['tillVariance', 'cashPayout', 'cashPayout', 'overCreditLimit'],
  ])
  expect(await kinds({ category: 'money', exceptKind: 'cashPayout' })).toEqual(['tillVariance', 'overCreditLimit'])
  expect(await kinds({ text: 'taxi 100%' })).toEqual(['cashPayout'])
  expect(await kinds({ text: '%i' })).toEqual([])
  expect((await ask({ text: receiptNumber.toLowerCase() })).rows).toMatchObject([
    { kind: 'overCreditLimit', receiptNumber, subject: 'Clinic', seen: null, momoPayments: null, span: null },
  ])

  const [payout] = (await ask({ text: 'back' })).rows
  const unseen = async () => (await core.query({ type: 'exceptionSummary' })).byCategory
  expect(await unseen()).toMatchObject({ money: 4, stock: 0 })
  await exchange(a, b)
  await b.signIn('manager')
  await b.core.execute({ type: 'markExceptionSeen', entryId: payout!.entryId })
  expect(await kinds({ seen: false, text: 'taxi' })).toHaveLength(2)
  await exchange(a, b)
  expect(await kinds({ seen: false, text: 'taxi' })).toHaveLength(1)
  expect((await ask({ seen: true, text: 'kofi' })).rows).toMatchObject([{ seen: { byName: 'Kofi Boateng' } }])
  expect(await unseen()).toMatchObject({ money: 3 })
  const ids = [payout!.entryId, 'none']
  expect(await core.ownerReads.exceptionStates(ids)).toEqual(new Map([[payout!.entryId, { seen: true }]]))

  const { next } = await ask({ limit: 1 })
  for (const [question, message] of [
    [{ category: '' }, 'No such group of Exceptions.'],
    [{ exceptKind: 'x' }, 'No such kind of Exception.'],
    [{ deviceId: 7 }, 'A Device is text.'],
    [{ sort: 'amount', after: next }, "That isn't a page of this list."],
  ]) {
    await expect(ask(question as never)).rejects.toMatchObject({ code: 'invalidFilter', message })
  }
  for (const pc of [a, b]) await pc.close()
})

test('a lost change is found by the name that its subject has now', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { creditAccountId } = await a.core.execute({ type: 'addCreditAccount', name: 'Clinic' })
  await exchange(a, b)
  for (const [pc, phone] of [
    [a, '024 1'],
    [b, '024 2'],
  ] as const) {
    pc.clock.now += 60_000
    await pc.core.execute({ type: 'changeCreditAccount', creditAccountId, phone })
  }
  await exchange(a, b)
  await a.core.execute({ type: 'changeCreditAccount', creditAccountId, name: 'Ɔsu House' })
  for (const [text, found] of [
    ['ƆSU', 1],
    ['clinic', 0],
  ] as const) {
    expect((await a.core.query({ type: 'exceptions', text })).total).toBe(found)
  }
  for (const pc of [a, b]) await pc.close()
})
