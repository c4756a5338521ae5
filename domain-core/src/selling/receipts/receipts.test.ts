import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import {
  bring,
  exchange,
  type Goods,
  openPc,
  openStaffedPcs,
  openTill,
  type PharmacyPc,
  type StaffedPc,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { returnReceiptTax } from '../tax/receipt-tax.ts'
import { receiptActions } from './receipt-actions.ts'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  return () => pc.close()
})

const register = () => core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C1' })

test('a receipt tells all of a sale, and a reprint what has changed since', async () => {
  await register()
  const approvalId = await pc.approve({ kind: 'priceChange', ...soap, unitPrice: 400 })
  const lines = [
    { ...soap, quantity: 2 },
    { ...soap, quantity: 1, priceChange: { unitPrice: 400, approvalId } },
  ]
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic', tin: 'C7' })
  const payments = [
    { method: 'cash', amount: 1000, tendered: 2000 },
    { method: 'credit', creditAccountId },
  ]
  const { saleId } = await sell(pc, lines, { payments })
  const receipt = await core.query({ type: 'saleReceipt', saleId })
  expect(receipt).toEqual({
    kind: 'sale',
    pharmacy: { name: null, address: null, phone: null },
    at: pc.clock.now,
    date: '2026-09-01',
    time: '08:00',
    currency: { code: 'GHS', minorUnitsPerMajorUnit: 100 },
    number: 'KA-000001',
    saleReceiptNumber: null,
    staffName: 'Ama Mensah',
    lines: [
      { name: 'Soap', packLevel: 'strip', quantity: 2, unitPrice: 500, lineTotal: 1000, listPrice: null },
      { name: 'Soap', packLevel: 'strip', quantity: 1, unitPrice: 400, lineTotal: 400, listPrice: 500 },
    ],
    total: 1400,
    payments: [
      { method: 'cash', amount: 1000, tendered: 2000, change: 1000, reference: null, accountName: null },
      { method: 'credit', amount: 400, tendered: 400, change: 0, reference: null, accountName: 'Hill Top Clinic' },
    ],
    buyerDetails: { name: 'Hill Top Clinic', tin: 'C7' },
    voided: false,
    tax: {
      taxable: 1400,
      exempt: 0,
      tax: 234,
      net: 1166,
      tin: 'C1',
      rates: { vat: 1500, nhil: 250, getfund: 250 },
      levies: [
        { code: 'vat', amount: 175 },
        { code: 'nhil', amount: 30 },
        { code: 'getfund', amount: 29 },
      ],
    },
    notVatInvoice: true,
  })
  const [entry] = (await core.query({ type: 'entries' })).filter(({ type }) => type === 'sale')
  expect(await core.ownerReads.saleReceiptOfEntry(entry!.id)).toEqual(receipt)

  await core.execute({ type: 'setPharmacySettings', pharmacyName: 'Mensah Pharmacy' })
  await core.execute({ type: 'voidSale', saleId, approvalId: await pc.approve({ kind: 'void', saleId }) })
  expect(await core.query({ type: 'saleReceipt', saleId })).toMatchObject({
    pharmacy: { name: 'Mensah Pharmacy' },
    voided: true,
  })
})

test('a sale from before the pharmacy charged tax shows none, whatever day was given', async () => {
  const { saleId } = await sell(pc, [{ ...soap, quantity: 1 }])
  await register()
  expect(await core.query({ type: 'saleReceipt', saleId })).toMatchObject({ tax: null, notVatInvoice: false })
})

test.each([
  [{ cash: 1, credit: 0 }, 'asked', true, false],
  [{ cash: 0, credit: 1 }, 'asked', false, true],
  [{ cash: 0, credit: 0 }, 'always', false, true],
] as const)('of %j, receipts printing when %s', (money, printing, openDrawer, print) => {
  expect(receiptActions(money, printing)).toEqual({ openDrawer, print })
})

test('returns made apart take back no more tax than their sale held, whichever was heard of first', async () => {
  await register()
  const { saleId } = await sell(pc, [{ ...soap, quantity: 3 }])
  const [other, listener] = [(await openStaffedPcs('b'))[0], await openPc('c')]
  await exchange(pc, other)
  await openTill(other)
  const takeBackTwo = async ({ core, approve }: StaffedPc) => {
    const returned = { saleId, lines: [{ line: 0, quantity: 2, restock: true }] }
    const approvalId = await approve({ kind: 'return', ...returned })
    return (await core.execute({ type: 'returnSale', ...returned, approvalId })).returnId
  }
  const counted = ({ db }: PharmacyPc) =>
    db.selectFrom('return_taxes').select(['gross', 'tax', 'counted_gross', 'counted_tax']).orderBy('position').execute()

  other.clock.now += 60_000
  const second = await takeBackTwo(other)
  await takeBackTwo(pc)
  await exchange(pc, other)
  const inOrder = [
    { gross: 1000, tax: 165, counted_gross: 1000, counted_tax: 165 },
    { gross: 1000, tax: 165, counted_gross: 500, counted_tax: 85 },
  ]
  expect([await counted(pc), await counted(other)]).toEqual([inOrder, inOrder])
  const tax = await returnReceiptTax(pc.db, core.device.pharmacyId, second, ghanaCountryPack)
  expect(tax).toMatchObject({ taxable: 1000, tax: 165, tin: 'C1' })

  // The third PC hasn't heard of the sale yet, so none of its tax counts as taken back.
  await listener.core.log.receive(await other.core.log.read(other.core.device.id, 0, 200))
  expect(await counted(listener)).toMatchObject([{ counted_gross: 0, counted_tax: 0 }])
  await bring(pc, listener)
  expect(await counted(listener)).toEqual(inOrder)
  await Promise.all([other.close(), listener.close()])
})

test('a line whose tax is not what its rates give is flagged, and in no tax record', async () => {
  const { saleId } = await sell(pc, [{ ...soap, quantity: 1 }])
  const sold = (await core.query({ type: 'entries' })).find(({ type }) => type === 'sale')!
  const payload = structuredClone(sold.payload) as { lines: [{ tax: { levies: [{ amount: number }] } }] }
  payload.lines[0].tax.levies[0].amount++
  await pc.write((_, add) => add('sale', { ...(payload as never as object), saleId: 'x', receiptSequence: 2 } as never))
  expect(await pc.db.selectFrom('sale_taxes').select('sale_id').execute()).toEqual([{ sale_id: saleId }])
  const flags = await pc.db
    .selectFrom('exceptions')
    .select(['entry_id', 'amount'])
    .where('kind', '=', 'taxMismatch')
    .execute()
  expect(flags).toEqual([{ entry_id: 'taxMismatch|x|0', amount: 500 }])
})
