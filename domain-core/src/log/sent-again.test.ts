import { type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods
let codeine: Goods
let creditAccountId: string
let saleId: string

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap, codeine] = await stockShelves(pc, ['Soap', 'Codeine'], { quantity: 0 })
  const [medicine] = await core.query({ type: 'searchStockItems', text: 'codeine' })
  await core.execute({ type: 'setRegulatoryAttributes', productId: medicine!.productId, controlled: true })
  const { staffMemberId } = pc.people.owner
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 1' })
  await core.execute({ type: 'recordOpeningCount', ...codeine, batches: [{ parts: [{ quantity: 1 }] }] })
  ;({ creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Osu', tin: 'C1', creditLimit: 2000 }))
  await openTill(pc)
  const payments = [{ method: 'credit', creditAccountId }]
  ;({ saleId } = await sell(pc, [{ ...soap, quantity: 4 }], { payments }))
  return () => pc.close()
})

const sellMedicine = async (id: string, quantity: number, patient = 'Adwoa Sarpong') => {
  const { staffMemberId: pharmacistId, pin } = pc.people.owner
  const authorised = await core.execute({ type: 'authoriseDispensing', pharmacistId, pin })
  const approvalId = await pc.approve({ kind: 'priceChange', ...codeine, unitPrice: 450 })
  return sell(pc, [{ ...codeine, quantity, priceChange: { unitPrice: 450, approvalId } }], {
    saleId: id,
    buyer: { name: 'Ridge  School', tin: 'c 1' },
    dispensing: { newPatient: { name: patient }, prescriber: 'Dr Ofori', ...authorised },
    payments: [
      { method: 'momo', amount: 100, reference: ' MP 1 ' },
      { method: 'cash', tendered: 5000 },
    ],
  })
}

const sellOverLimit = async (id: string, quantity: number) => {
  const action = { kind: 'overCreditLimit', creditAccountId, amount: 500 * quantity } as const
  const payments = [{ method: 'credit', creditAccountId, overLimitApprovalId: await pc.approve(action) }]
  return sell(pc, [{ ...soap, quantity }], { saleId: id, payments })
}

/** What each form sends, with approvals of its own each time: so many packs, so much money, or another phone. */
test.each<[string, string, (id: string, many: number) => Promise<object>]>([
  ['sale', 'saleRecorded', sellMedicine],
  ['salePayment', 'saleRecorded', sellOverLimit],
  [
    'repayment',
    'recordedOtherwise',
    (repaymentId, amount) => {
      const repayment = { repaymentId, creditAccountId, amount, method: 'momo', reference: ' MP 1 ' } as const
      return core.execute({ type: 'recordRepayment', ...repayment })
    },
  ],
  [
    'creditBalanceAdjusted',
    'recordedOtherwise',
    async (adjustmentId, amount) => {
      const approvalId = await pc.approve({ kind: 'creditAdjustment', creditAccountId, amount })
      return core.execute({ type: 'adjustCreditBalance', adjustmentId, creditAccountId, amount, approvalId })
    },
  ],
  [
    'cashPayout',
    'recordedOtherwise',
    async (payoutId, amount) => {
      const approvalId = await pc.approve({ kind: 'cashPayout', amount }, { reason: 'transport' })
      return core.execute({ type: 'recordCashPayout', payoutId, amount, approvalId })
    },
  ],
  [
    'saleReturned',
    'recordedOtherwise',
    async (returnId, quantity) => {
      const returned = { saleId, lines: [{ line: 0, quantity, restock: true }] }
      const approvalId = await pc.approve({ kind: 'return', ...returned })
      return core.execute({ type: 'returnSale', returnId, ...returned, approvalId })
    },
  ],
  [
    'unseenSaleReturned',
    'recordedOtherwise',
    async (returnId, quantity) => {
      const line = { ...soap, packLevel: ' Strips ', quantity, unitPrice: 500, restock: true }
      const returned = { receiptNumber: 'ot 000001', lines: [line] }
      const approvalId = await pc.approve({ kind: 'unseenReturn', ...returned })
      return core.execute({ type: 'returnUnseenSale', returnId, ...returned, approvalId })
    },
  ],
  [
    'patientAdded',
    'recordedOtherwise',
    (patientId, phone) => core.execute({ type: 'addPatient', patientId, name: 'Kojo Antwi', phone: `024 ${phone}` }),
  ],
  [
    'supplierAdded',
    'recordedOtherwise',
    (supplierId, phone) => core.execute({ type: 'addSupplier', supplierId, name: supplierId, phone: `024 ${phone}` }),
  ],
  [
    'productGroupAdded',
    'recordedOtherwise',
    (groupId, size) => core.execute({ type: 'addProductGroup', groupId, name: `${groupId} ${size}` }),
  ],
  [
    'staffMemberAdded',
    'recordedOtherwise',
    (staffMemberId, digit) => {
      const person = { name: staffMemberId, roleIds: ['manager', 'counterStaff'], oneTimePin: `583${digit}` }
      return core.execute({ type: 'addStaffMember', staffMemberId, ...person })
    },
  ],
  [
    'creditAccountAdded',
    'recordedOtherwise',
    (accountId, phone) => {
      const account = { creditAccountId: accountId, name: accountId, phone: `024 ${phone}` }
      return core.execute({ type: 'addCreditAccount', ...account })
    },
  ],
])('a form that is sent again makes one %s, and never another', async (type, code, send) => {
  const made = async () => (await core.query({ type: 'entries' })).filter(entry => entry.type === type).length
  const before = await made()
  const first = await send('form-1', 1)
  const once = await made()
  await core.rebuildProjections()
  expect(await send('form-1', 1)).toEqual(first)
  await expect(send('form-1', 2)).rejects.toMatchObject({ code })
  expect(await made()).toBe(once)
  await send('form-2', 1)
  expect((await made()) - once).toBe(once - before)
})

test('a sale is not taken for one to another patient, nor for one that was taken back since', async () => {
  const { saleId: taken } = await sellMedicine('form-1', 1)
  await expect(sellMedicine('form-1', 1, 'Kojo')).rejects.toMatchObject({ code: 'saleRecorded' })
  const approvalId = await pc.approve({ kind: 'void', saleId: taken })
  await core.execute({ type: 'voidSale', saleId: taken, approvalId })
  await expect(sellMedicine('form-1', 1)).rejects.toMatchObject({ code: 'saleRecorded' })
  expect(await sellMedicine('form-2', 1)).toMatchObject({ receiptNumber: 'KA-000003' })
})
