import { exchange, type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { readCloseMomoPayments, readMomoPaymentsMissingReference } from './momo-close-payments.ts'

let a: StaffedPc
let b: StaffedPc
let soap: Goods
let till: string

beforeEach(async () => {
  ;[a, b] = await openStaffedPcs('a', 'b')
  ;[soap] = await stockShelves(a, ['Soap'])
  till = (await openTill(a)).tillSessionId
  return () => Promise.all([a.close(), b.close()])
})

/** Answers the id of the sale's payment. */
const sellFor = async (payment: { method: string; reference?: string }) => {
  const { saleId } = await sell(a, [{ ...soap, quantity: 1 }], { payments: [payment] })
  const [paid] = await a.db.selectFrom('sale_payments').select('id').where('sale_id', '=', saleId).execute()
  return paid!.id
}
const addTo = ({ core }: StaffedPc, paymentId: string, reference = ' 4071 ') =>
  core.execute({ type: 'addMomoReference', paymentId, reference })
const missing = async () => (await readMomoPaymentsMissingReference(a.db, till)).map(({ paymentId }) => paymentId)

test('a MoMo payment gets its reference once, and is missing it until then', async () => {
  const [cash, given, open] = [
    await sellFor({ method: 'cash' }),
    await sellFor({ method: 'momo', reference: '1' }),
    await sellFor({ method: 'momo' }),
  ]
  expect(await missing()).toEqual([open])
  await expect(addTo(a, cash)).rejects.toThrow('Only a MoMo payment has a MoMo Reference.')
  await expect(addTo(a, given)).rejects.toThrow('That MoMo payment already has its MoMo Reference.')
  await expect(addTo(a, 'x')).rejects.toThrow('No payment x.')
  await expect(addTo(a, open, ' ')).rejects.toThrow("transaction ID from the customer's SMS")
  await addTo(a, open)
  expect(await missing()).toEqual([])
  await expect(addTo(a, open)).rejects.toThrow('already has its MoMo Reference.')
})

test('of references added on PCs apart the earliest stands, and what a till closed without shows both', async () => {
  const payment = await sellFor({ method: 'momo' })
  const [listed] = await readMomoPaymentsMissingReference(a.db, till)
  const { paymentId, saleId, receiptNumber, amount } = listed!
  const by = a.people.owner.staffMemberId
  const payments = [{ paymentId, saleId, receiptNumber, amount }]
  const close = await a.write((_, add) =>
    add('momoReferencesMissing', { tillSessionId: till, openedBy: by, by, payments, amount }),
  )
  await exchange(a, b)
  a.clock.now += 60_000
  await addTo(a, payment, 'later')
  await addTo(b, payment, 'earlier')
  await exchange(a, b)
  for (const { db } of [a, b]) {
    const standing = await db.selectFrom('momo_references').select('reference').execute()
    expect(standing).toEqual([{ reference: 'earlier' }])
    const [closed] = (await readCloseMomoPayments(db, [close])).get(close)!
    expect(closed).toMatchObject({ paymentId: payment, receiptNumber, amount })
    expect(closed!.references).toMatchObject([
      { reference: 'earlier', by, byName: 'Ama Mensah', deviceId: b.core.device.id, afterClose: true },
      { reference: 'later', deviceId: a.core.device.id, afterClose: true },
    ])
  }
})
