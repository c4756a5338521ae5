import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { gtinOf, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { linksInTurn } from './barcodes.ts'

let pc: StaffedPc

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  return () => pc.close()
})

const scan = (gtin: string) => pc.core.query({ type: 'productByBarcode', gtin })
const [paracetamol, syrup] = ghanaCatalogueFixture.products.map(({ productId }) => productId) as [string, string]
const box = '16031000000012'
const printed = gtinOf(1)

test.each([
  ['6031000000015', { product: { productId: paracetamol }, packLevel: 'strip' }],
  ['036000291452', { product: { name: 'Ibuprofen' }, packLevel: 'strip' }],
  ['6031000000016', null],
  [' 6031000000015', null],
  [gtinOf(1), null],
])('a scan of %j', async (gtin, pack) => {
  const found = await scan(gtin)
  if (pack) expect(found).toMatchObject(pack)
  else expect(found).toBeNull()
})

test("a pharmacy's link is used until it is put right; the catalogue goes before any link", async () => {
  const link = (productId: string, packLevel: string) =>
    pc.core.execute({ type: 'linkBarcode', productId, packLevel, gtin: printed })
  await link(paracetamol, 'Boxes')
  expect(await scan(printed)).toMatchObject({ product: { productId: paracetamol, stockItem: null }, packLevel: 'box' })
  await link(syrup, 'bottle')
  expect(await scan(printed)).toMatchObject({ product: { productId: syrup }, packLevel: 'bottle' })

  const products = ghanaCatalogueFixture.products.map(product =>
    product.name === 'Ibuprofen' ? { ...product, barcodes: [{ gtin: printed, packLevel: 'box' }] } : product,
  )
  await pc.core.loadMasterCatalogue({ version: 'newer', serial: 1, products })
  expect(await scan(printed)).toMatchObject({ product: { name: 'Ibuprofen' }, packLevel: 'box' })
})

test('a pack that holds another number here than was printed is told before it is sold', async () => {
  await pc.core.execute({ type: 'addStockItem', productId: paracetamol, prices: [{ packLevel: 'box', price: 4500 }] })
  expect(await scan(box)).toMatchObject({ packLevel: 'box', product: { stockItem: { prices: [{ price: 4500 }] } } })
  const products = ghanaCatalogueFixture.products.map(product =>
    product.productId === paracetamol
      ? {
          ...product,
          packLevels: [
            { name: 'strip', baseUnits: 10 },
            { name: 'box', baseUnits: 120 },
          ],
        }
      : product,
  )
  await pc.core.loadMasterCatalogue({ version: 'newer', serial: 1, products })
  expect(await scan(box)).toMatchObject({
    sizesDiffer: {
      why: 'catalogue',
      barcodeBaseUnits: 120,
      ownBaseUnits: 100,
      packLevel: 'box',
      product: { productId: paracetamol },
    },
  })
})

test('a pack of a product that waits for a merge is sold as the one that is stocked', async () => {
  const facts = { name: 'PARACETAMOL', strength: '500mg', form: 'tablet', baseUnit: 'tablet' }
  const packLevels = [{ name: 'strips', baseUnits: 12 }]
  const { productId } = await pc.core.execute({ type: 'addLocalProduct', ...facts, packLevels })
  const { stockItemId } = await pc.core.execute({
    type: 'addStockItem',
    productId,
    prices: [{ packLevel: 'strip', price: 500 }],
  })
  expect(await scan('6031000000015')).toMatchObject({
    sizesDiffer: { barcodeBaseUnits: 10, ownBaseUnits: 12, product: { productId, stockItem: { stockItemId } } },
  })
  expect(await scan(box)).toMatchObject({ product: { productId: paracetamol }, packLevel: 'box' })
})

const minute = 60_000
const at = (minutes: number, pc = 'a') =>
  `${String(2n ** 53n + BigInt(minutes * minute)).padStart(17, '0')}|${pc}|000000000001`
const link = (position: string, { supersedes = null as string | null, collected = null as number | null } = {}) => ({
  position,
  supersedes,
  collected_at: collected === null ? null : collected * minute,
})

test.each([
  ['the latest first', [link(at(1)), link(at(2))], [1, 0]],
  [
    'the one put right last, even when its clock ran ahead',
    [link(at(60)), link(at(2), { supersedes: at(60) })],
    [1, 0],
  ],
  ['a clock ahead counts as five minutes after the collection', [link(at(60), { collected: 1 }), link(at(7))], [1, 0]],
  ['of the same time the larger position', [link(at(1, 'b')), link(at(1, 'c')), link(at(1))], [1, 0, 2]],
])('links of one barcode are tried in turn: %s', (_what, links, order) => {
  expect(linksInTurn(links)).toEqual(order.map(place => links[place]))
})
