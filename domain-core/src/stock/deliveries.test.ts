import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']
let stockItemId: string

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  core = pc.core
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  const { productId } = ghanaCatalogueFixture.products[0]!
  const item = await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'box', price: 4500 }] })
  stockItemId = item.stockItemId
  return () => pc.close()
})

const line = (more: object = {}) => ({
  stockItemId,
  packLevel: 'strips',
  quantity: 3,
  batchNumber: ' PX1 ',
  expiry: '2027-03-31',
  costPerPack: 400,
  ...more,
})
const deliver = (more: object, lines: object[] = [line()]) =>
  core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines: lines as never, ...more })

test('each line of a delivery is a batch of its own, in the pack that came', async () => {
  const { batchIds } = await deliver({ onCredit: 'true' }, [line(), line({ expiry: '2020-01-31', costPerPack: 0 })])
  expect(new Set(batchIds).size).toBe(2)
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(60)
  const batches = await pc.db.selectFrom('batches').selectAll().orderBy('expiry', 'desc').execute()
  expect(batches).toMatchObject([
    { id: batchIds[0], batch_number: 'PX1', expiry: '2027-03-31', pack_level: 'strip', base_units_per_pack: 10 },
    { id: batchIds[1], expiry: '2020-01-31', cost_per_pack: 0 },
  ])
})

test('a form that is sent again records nothing more, and never something else', async () => {
  const form = { deliveryId: 'form-1' }
  expect(await core.query({ type: 'recordedDelivery', ...form })).toBeNull()
  const lines = [line(), line({ batchNumber: 'PX2' })]
  const [first, again] = await Promise.all([deliver(form, lines), deliver(form, lines)])
  expect(again).toEqual(first)
  await core.rebuildProjections()
  expect(await deliver({ ...form, supplierInvoiceNumber: 'INV 1 ' }, lines)).toEqual(first)
  expect(await core.query({ type: 'recordedDelivery', ...form })).toEqual({
    supplierInvoiceNumber: 'INV 1',
    batchIds: first.batchIds,
  })
  for (const others of [[line()], [line(), line({ batchNumber: 'PX2', quantity: 4 })]]) {
    await expect(deliver(form, others)).rejects.toMatchObject({ code: 'deliveryRecorded' })
  }
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(60)
})

const SCANNED = 5_012_345_678_900

test.each([
  [{ supplierInvoiceNumber: ' ' }, {}, "A Delivery needs the Supplier's invoice number."],
  [{ lines: [] }, {}, 'A Delivery needs at least one line.'],
  [{ onCredit: true }, {}, 'A Delivery bought on credit names its Supplier.'],
  [{ supplierId: 'x' }, {}, 'No Supplier x here.'],
  [{}, { quantity: 1.5 }, 'Quantities are whole numbers above zero.'],
  [{}, { quantity: SCANNED }, 'look at the quantity again'],
  [{}, { batchNumber: ' ' }, 'Every Delivery line needs a batch number.'],
  [{}, { batchNumber: 'B'.repeat(41) }, 'A batch number is at most 40 characters.'],
  [{}, { expiry: '2023-02-29' }, 'An expiry is a real date, written YYYY-MM-DD.'],
  [{}, { costPerPack: -1 }, "A cost is a whole number of the currency's minor units, zero or more."],
  [{}, { costPerPack: SCANNED }, 'look at the costs again'],
  [{}, { quantity: 1e9, costPerPack: 1e9 }, 'look at the costs again'],
  [{}, { stockItemId: 'x' }, 'No Stock Item x.'],
  [{}, { packLevel: 'pallet' }, 'The Product has no Pack Level "pallet".'],
])('a delivery with %j and a line with %j is refused whole', async (delivery, wrong, sentence) => {
  const lines = [line(), line(wrong)]
  await expect(deliver({ lines, ...delivery })).rejects.toThrow(sentence)
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(0)
})
