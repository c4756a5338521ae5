import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import {
  type Goods,
  openPc,
  openStaffedPcs,
  openTill,
  type StaffedPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { percentOf } from './percent.ts'
import type { RecordSale } from './sale-recording.ts'

let pc: StaffedPc
let core: StaffedPc['core']
let soap: Goods
let gauze: Goods

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  core = pc.core
  ;[soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'], { quantity: 1 })
  await openTill(pc)
  await pc.signIn('seller')
  return () => pc.close()
})

const quantityOf = ({ stockItemId }: Goods) => core.query({ type: 'stockItemQuantity', stockItemId })
const recorded = async () => (await core.query({ type: 'entries' })).map(({ type }) => type)
const exceptions = () => pc.db.selectFrom('exceptions').selectAll().orderBy('position').execute()

test('a sale is numbered, taxed, paid and out of stock at once', async () => {
  const lines = [
    { ...soap, quantity: 1 },
    { ...gauze, packLevel: ' Strips ', quantity: 2, entered: 'scan' },
  ]
  const buyer = { name: ' Ridge  School ', tin: 'c 1' }
  const sale = await sell(pc, lines, { payments: [{ method: 'cash', tendered: 2000 }], buyer })
  expect(sale).toEqual({
    saleId: sale.saleId,
    receiptNumber: 'KA-000001',
    total: 1500,
    change: 500,
    oversold: [],
    creditAccount: null,
    dispensing: null,
  })
  expect([await quantityOf(soap), await quantityOf(gauze)]).toEqual([0, -10])
  const stored = await core.query({ type: 'sale', saleId: sale.saleId })
  expect(stored).toMatchObject({
    staffMemberId: pc.people.seller.staffMemberId,
    payments: [{ method: 'cash', amount: 1500, tendered: 2000, change: 500, reference: null }],
    buyerDetails: { name: 'Ridge School', tin: 'C1' },
    voided: null,
  })
  expect(stored.lines[1]).toMatchObject({
    packLevel: 'strip',
    quantity: 2,
    baseUnitQuantity: 20,
    unitPrice: 500,
    lineTotal: 1000,
    listPrice: 500,
    entered: 'scan',
    priceChange: null,
    tax: { category: 'standard', unconfirmed: true },
  })
  expect((await sell(pc, lines)).receiptNumber).toBe('KA-000002')
})

const SCANNED = 5_012_345_678_900

test.each<[Partial<RecordSale> & { line?: Partial<RecordSale['lines'][number]> }, string]>([
  [{ lines: [] }, 'A Sale needs at least one line.'],
  [{ buyer: { name: 'two\nlines' } }, "A buyer's name is 1 to 80 characters, on one line."],
  [{ buyer: { name: 'x', tin: 'a/b' } }, 'A TIN is letters, digits and dashes, up to 20 characters.'],
  [{ line: { quantity: 0.5 } }, 'Quantities are whole numbers above zero.'],
  [{ line: { quantity: SCANNED } }, 'look at the quantities again'],
  [{ line: { stockItemId: 'x' } }, 'No Stock Item x.'],
  [{ line: { packLevel: ' box ' } }, "This Stock Item isn't sold by the box."],
  [
    { line: { priceChange: { unitPrice: 1, approvalId: 'x' } } },
    "This needs an approver's name, PIN and reason first.",
  ],
  [{ line: { batchId: 'x' } }, 'The Stock Item has no Batch x.'],
  [{ dispensing: { noPrescription: true } }, 'No line of this Sale needs a Dispensing record.'],
  [{ payments: [{ method: 'cash', amount: 1 }] }, "The payments don't add up to the Sale's total."],
  [{ payments: [{ method: 'credit', creditAccountId: 'x' }] }, 'No Credit Account x here.'],
])('a sale with %j is refused, and leaves nothing behind', async ({ line, ...wrong }, sentence) => {
  const before = await recorded()
  const lines = [
    { ...soap, quantity: 1 },
    { ...soap, quantity: 1, ...line },
  ]
  await expect(sell(pc, lines, wrong)).rejects.toThrow(sentence)
  expect(await recorded()).toEqual(before)
  expect((await sell(pc, lines.slice(0, 1))).receiptNumber).toBe('KA-000001')
})

test('a changed price needs an approval of its own, which a refused sale leaves for the next try', async () => {
  const change = { kind: 'priceChange', ...soap, unitPrice: 425 } as const
  const approvalId = await pc.approve(change, { reason: 'other', note: 'Torn' })
  const line = { ...soap, quantity: 3, priceChange: { unitPrice: 425, approvalId } }
  await expect(sell(pc, [line, line])).rejects.toThrow('Each price change needs its own approval.')
  await expect(sell(pc, [{ ...line, priceChange: { approvalId, unitPrice: 424 } }])).rejects.toThrow(
    'needs an approver',
  )
  const { saleId, total, receiptNumber } = await sell(pc, [line])
  expect(total).toBe(1275)
  const { lines } = await core.query({ type: 'sale', saleId })
  expect(lines[0]).toMatchObject({
    listPrice: 500,
    priceChange: { amount: 225, percent: 15, approval: { approvalId } },
  })
  expect((await exceptions()).at(-1)).toMatchObject({
    kind: 'priceChange',
    amount: 225,
    percent: 15,
    reason: 'other',
    note: 'Torn',
    receipt_number: receiptNumber,
    staff_member_id: pc.people.seller.staffMemberId,
    by: pc.people.owner.staffMemberId,
  })
  await expect(sell(pc, [line])).rejects.toThrow('needs an approver')
})

test.each([
  [1, 3, 33.33],
  [1, 800, 0.13],
  [-623, 800, -77.87],
  [-1, 30_000, 0],
  [5, 0, null],
])('%i off %i is %j percent', (part, whole, percent) => expect(percentOf(part, whole)).toBe(percent))

test('lines go on from batch to batch, an expired one is passed over, and the first is taken below zero', async () => {
  await pc.signIn('owner')
  const deliver = async (expiry: string) => {
    const line = { ...soap, quantity: 1, batchNumber: expiry, expiry, costPerPack: 1 }
    const { batchIds } = await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines: [line] })
    return batchIds[0]!
  }
  const [expired, first] = [await deliver('2026-08-31'), await deliver('2026-09-01')]
  const batchesOf = async (quantities: number[]) => {
    const { saleId } = await sell(
      pc,
      quantities.map(quantity => ({ ...soap, quantity })),
    )
    const { lines } = await core.query({ type: 'sale', saleId })
    return lines.map(({ batchId }) => batchId)
  }
  const [{ id: last }] = (await pc.db
    .selectFrom('batches')
    .select('id')
    .where('expiry', '=', '2028-01-31')
    .where('stock_item_id', '=', soap.stockItemId)
    .execute()) as [{ id: string }]
  expect(await batchesOf([1, 1, 1])).toEqual([first, last, first])
  expect(await batchesOf([1])).toEqual([first])
  const chosen = (batchId: string) => sell(pc, [{ ...soap, quantity: 1, batchId }])
  await chosen(last)
  await expect(chosen(expired)).rejects.toThrow("Batch 2026-08-31 expired on 2026-08-31, so it can't be sold.")
})

test('only of a counted stock item is stock missing, and only once it goes below zero', async () => {
  const counted = { stock_item_id: soap.stockItemId, position: '0', at: 0 }
  await pc.db.insertInto('counted_stock_items').values(counted).execute()
  const sale = await sell(pc, [
    { ...soap, quantity: 1 },
    { ...gauze, quantity: 3 },
    { ...soap, quantity: 2 },
  ])
  expect(sale.oversold).toEqual([soap.stockItemId])
  expect((await exceptions()).at(-1)).toMatchObject({
    kind: 'missingStock',
    count: 20,
    stock_item_id: soap.stockItemId,
  })
  const before = (await exceptions()).length
  expect((await sell(pc, [{ ...soap, quantity: 1 }])).oversold).toEqual([soap.stockItemId])
  expect(await exceptions()).toHaveLength(before)
})

test("a credit sale is its account's, and whoever may not sell on credit is flagged wherever it is heard of", async () => {
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic', tin: 'C7' })
  const payments = [{ method: 'credit', creditAccountId }]
  const { saleId, creditAccount } = await sell(pc, [{ ...soap, quantity: 1 }], { payments })
  expect(creditAccount).toEqual({ creditAccountId, name: 'Hill Top Clinic', tin: 'C7', balance: 500 })
  expect((await core.query({ type: 'sale', saleId })).buyerDetails).toEqual({ name: 'Hill Top Clinic', tin: 'C7' })
  await pc.signIn('owner')
  const [{ entry_id }] = (await pc.db
    .selectFrom('staff_actions')
    .select('entry_id')
    .where('entry_type', '=', 'salePayment')
    .execute()) as [{ entry_id: string }]
  expect(entry_id).toMatch(core.device.id)
})

test('the country is told of a sale once it is on record, and whatever fails there changes nothing', async () => {
  const told: unknown[] = []
  const fiscalHook = async (document: unknown) => {
    told.push(document)
    throw new Error('The device is off.')
  }
  const [other] = await staffPcs(await openPc('b', { countryPack: { ...ghanaCountryPack, fiscalHook } }))
  const [zinc] = await stockShelves(other, ['Zinc'])
  await openTill(other)
  await other.core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C1' })
  const { saleId } = await sell(other, [{ ...zinc, quantity: 1 }])
  expect(told).toMatchObject([
    { kind: 'sale', taxed: true, id: saleId, number: 'BX-000001', total: 500, lines: [{ lineTotal: 500 }] },
  ])
  await other.close()
})
