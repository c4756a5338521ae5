import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'

let pc: StaffedPc
beforeAll(async () => {
  ;[pc] = await openStaffedPcs('a')
})
afterAll(() => pc.close())

test('suppliers, products and receipts are found by what was typed of them', async () => {
  const { core } = pc
  const { ownerReads } = core
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  for (const name of ['Pharma Ltd', 'Accra Pharma', 'Alpha']) await core.execute({ type: 'addSupplier', name })
  const suppliers = async (...words: string[]) => (await ownerReads.findSuppliers(words, 9)).map(({ name }) => name)
  expect(await suppliers('ph')).toEqual(['Accra Pharma', 'Pharma Ltd'])
  expect(await suppliers('ph', 'acc')).toEqual(['Accra Pharma'])
  expect(await ownerReads.findSuppliers([], 0)).toHaveLength(1)

  const [soap] = await stockShelves(pc, ['Soap 500'])
  const { rows } = await core.query({ type: 'products', text: 'paracetamol', filter: 'all' })
  const listed = rows.find(({ source }) => source === 'catalogue')!
  const prices = [{ packLevel: listed.packLevels[0]!.name, price: 500 }]
  await core.execute({ type: 'addStockItem', productId: listed.productId, prices })
  const products = async (...words: string[]) =>
    (await ownerReads.findStockedProducts(words, 9)).map(({ name }) => name)
  expect(await products('soa', '500')).toEqual(['Soap 500'])
  expect(await products('par')).toEqual([listed.name])
  expect([await products('so'), await products('par', 'soap')]).toEqual([[], []])
  expect(await ownerReads.stockOfProduct(listed.productId)).toMatchObject({ name: listed.name, quantity: 0 })
  expect(await ownerReads.stockOfProduct('unknown')).toBeNull()
  expect(await ownerReads.rowNames('stockItem', [soap.stockItemId, 'unknown'])).toEqual(
    new Map([[soap.stockItemId, 'Soap 500']]),
  )

  await openTill(pc)
  const { receiptNumber } = await sell(pc, [{ ...soap, quantity: 1 }])
  for (const text of [' 1 ', '0001', receiptNumber]) {
    expect(await ownerReads.findReceiptNumbers(text, 9), text).toEqual([receiptNumber])
  }
  for (const text of ['', '2', '1234567890', 'AX-1', 'x'.repeat(41)]) {
    expect(await ownerReads.findReceiptNumbers(text, 9), text).toEqual([])
  }
})
