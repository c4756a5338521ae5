import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { bring, gtinOf, openPc, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  return () => pc.close()
})

const search = (text: string, limit?: number) => pc.core.query({ type: 'searchProducts', text, limit })
const found = async (text: string) => (await search(text)).map(({ name, strength }) => `${name} ${strength}`)

const idOf = async (text: string) => (await search(text))[0]!.productId
const stock = (productId: string, packLevel: string, price = 500) =>
  pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price }] })

const addLocal = async (name: string, strength: string | null = null) => {
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const facts = { name, strength, form: 'tablet', baseUnit: 'tablet', packLevels }
  return (await pc.core.execute({ type: 'addLocalProduct', ...facts })).productId
}

test.each([
  ['lumef', ['Artemether + Lumefantrine 20/120mg', 'Artemether + Lumefantrine 80/480mg']],
  ['para 500', ['Paracetamol 500mg']],
  ['500 PARA para', ['Paracetamol 500mg']],
  ['paracetamol500', []],
  ['0.3%', ['Gentamicin eye drops 0.3%']],
  ['para 500 mg', ['Paracetamol 500mg']],
  [' (+) ', []],
])('%j finds %j', async (text, products) => {
  expect(await found(text)).toEqual(products)
})

test('what is stocked comes first, then names in plain order, and never more than are asked for', async () => {
  await addLocal('paracetamol')
  await addLocal('Paracetamol', '5mg')
  const syrup = await idOf('paracetamol 120mg')
  const { stockItemId } = await stock(syrup, 'bottle')
  expect(await found('para')).toEqual([
    'Paracetamol 120mg/5ml',
    'Paracetamol 500mg',
    'Paracetamol 5mg',
    'paracetamol null',
  ])
  const [first] = await search('para', 1)
  expect(first).toMatchObject({ stockItem: { stockItemId, prices: [{ packLevel: 'bottle', price: 500 }] } })
  for (const limit of [0, -3, 2.5, 200]) expect(await search('m', limit)).toHaveLength((await search('m')).length)
})

test('what is called as was typed comes before what only holds the words', async () => {
  for (const name of ['Calcium + Vitamin C', 'Vitamin B complex', 'Vitamin C']) await addLocal(name, '100 mg')
  expect(await found('vit c')).toEqual([
    'Vitamin C 100 mg',
    'Vitamin C effervescent 1000mg',
    'Vitamin B complex 100 mg',
    'Calcium + Vitamin C 100 mg',
  ])
  // A typed number has to be a whole one of the name, wherever it stands.
  for (const name of ['Herbal tonic 02', 'Herbal tonic 15']) await addLocal(name, '150ml')
  expect(await found('tonic 15')).toEqual(['Herbal tonic 15 150ml', 'Herbal tonic 02 150ml'])
})

test("a pharmacy's own product is found in place of its twin until they are merged, then as that", async () => {
  const local = await addLocal(' PARACETAMOL', '500mg')
  const { stockItemId } = await stock(local, 'strip')
  expect(await search('para 500')).toMatchObject([{ productId: local, source: 'local', stockItem: { stockItemId } }])

  const { rows } = await pc.core.query({ type: 'productMerges' })
  const productId = rows[0]!.product.productId
  await pc.core.execute({ type: 'mergeProduct', stockItemId, productId })
  expect(await search('para 500')).toMatchObject([{ productId, source: 'catalogue', stockItem: { stockItemId } }])

  // Another PC may hear of the merge before the copy that lists the twin reaches it.
  const other = await openPc('b')
  await bring(pc, other)
  expect(await other.core.query({ type: 'searchProducts', text: 'para 500' })).toMatchObject([
    { productId: local, source: 'local', stockItem: { stockItemId } },
  ])
  expect(await other.core.query({ type: 'product', productId: local })).toMatchObject({ stockItem: { stockItemId } })
  await other.close()
})

test('a twin is hidden by a barcode in common too, unless the two were kept apart', async () => {
  const local = await addLocal('Para-Denk')
  const { stockItemId } = await stock(local, 'strip')
  const twin = await idOf('ibuprofen')
  const gtin = `0${gtinOf(7)}`
  await pc.core.execute({ type: 'linkBarcode', productId: local, packLevel: 'strip', gtin })
  expect(await found('ibu')).toEqual(['Ibuprofen 400mg'])

  const products = ghanaCatalogueFixture.products.map(product =>
    product.productId === twin ? { ...product, barcodes: [{ gtin, packLevel: 'strip' }] } : product,
  )
  await pc.core.loadMasterCatalogue({ version: 'newer', serial: 1, products })
  expect(await found('ibu')).toEqual([])
  expect(stockItemId).toBeTruthy()
  await pc.core.execute({ type: 'declineProductMerge', stockItemId, productId: twin })
  expect(await found('ibu')).toEqual(['Ibuprofen 400mg'])
})

test.each(['searchProducts', 'pricesToReview', 'packLevelChanges', 'productMerges', 'patients'] as const)(
  '%s finds nothing by a whole page of text, and does not fail',
  async type => {
    const text = Array.from({ length: 5000 }, (_, nth) => `w${nth}`).join(' ')
    expect(await pc.core.query({ type, text })).toSatisfy(found => (found.rows ?? found).length === 0)
  },
)
