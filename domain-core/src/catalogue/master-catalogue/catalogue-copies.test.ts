import { type CatalogueProduct, ghanaCatalogueFixture, type MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import {
  chanceOf,
  exchange,
  gtinOf,
  makeCatalogue,
  openPc,
  openStaffedPcs,
  type PharmacyPc,
  staffPcs,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

const rowsOf = async ({ db }: PharmacyPc) => ({
  products: await db.selectFrom('catalogue_products').selectAll().orderBy('id').execute(),
  barcodes: await db.selectFrom('catalogue_barcodes').selectAll().orderBy('gtin').execute(),
  words: await db.selectFrom('catalogue_words').selectAll().orderBy('word').orderBy('product_id').execute(),
  groups: await db.selectFrom('catalogue_starter_groups').selectAll().orderBy('product_id').execute(),
})

test('the copy that comes with the program is loaded once', async () => {
  const pc = await openPc()
  expect(await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)).toEqual({ loaded: true })
  const rows = await rowsOf(pc)
  expect([rows.products.length, rows.barcodes.length, rows.groups.length]).toEqual([46, 63, 30])
  expect(await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)).toEqual({ loaded: false })
  await pc.close()
})

test('whatever copy was held before, a new one leaves the rows that it would leave alone', async () => {
  const chance = chanceOf(5)
  const first = makeCatalogue(300, chance)
  const others = makeCatalogue(300, chance, 2).products
  const second = {
    ...makeCatalogue(0, chance, 2),
    products: first.products.flatMap((product, at): CatalogueProduct[] => {
      const { starterGroup, ...rest } = product
      const other = others[at]!
      if (at % 5 === 0) return []
      // Another product under the same barcodes.
      if (at % 5 === 1) return [other]
      if (at % 5 === 2) return [{ ...rest, name: other.name, barcodes: [] }]
      if (at % 5 === 3)
        return [
          { ...product, starterGroup: 'malaria', packLevels: [...product.packLevels, { name: 'tin', baseUnits: 7 }] },
        ]
      return [product]
    }),
  }
  const [replaced, fresh] = [await openPc('a'), await openPc('b')]
  for (const copy of [first, second]) await replaced.core.loadMasterCatalogue(copy)
  await fresh.core.loadMasterCatalogue(second)
  expect(await rowsOf(replaced)).toEqual(await rowsOf(fresh))
  await Promise.all([replaced.close(), fresh.close()])
})

const [paracetamol, syrup] = ghanaCatalogueFixture.products as [CatalogueProduct, CatalogueProduct]
const levels = 'needs distinct Pack Levels of whole Base Units above zero'

test.each<[string, object]>([
  ['needs an id, a name and a Base Unit', { name: ' ' }],
  [levels, { packLevels: [] }],
  [
    levels,
    {
      packLevels: [
        { name: 'box', baseUnits: 10 },
        { name: 'box', baseUnits: 12 },
      ],
    },
  ],
  [levels, { packLevels: [{ name: 'box', baseUnits: 0.5 }] }],
  [`has Barcode "603", which isn't a valid GTIN`, { barcodes: [{ gtin: '603', packLevel: 'strip' }] }],
  [`has a Barcode for Pack Level "tin", which it doesn't have`, { barcodes: [{ gtin: gtinOf(1), packLevel: 'tin' }] }],
  ["has a starter Product Group that isn't a key", { starterGroup: 7 }],
  ["has a kind that isn't a key", { kind: '' }],
  ['is listed twice', { productId: syrup.productId }],
  ['shares Barcode 06031000000022', { barcodes: syrup.barcodes.map(({ gtin }) => ({ gtin, packLevel: 'strip' })) }],
])('a copy with a product that %s is refused whole', async (problem, change) => {
  const pc = await openPc()
  const product = { ...paracetamol, ...change }
  const copy = { version: 'bad', products: [syrup, product] }
  await expect(pc.core.loadMasterCatalogue(copy)).rejects.toMatchObject({
    code: 'invalidCatalogue',
    message: `Catalogue Product ${product.productId} ${problem}.`,
  })
  expect((await rowsOf(pc)).products).toEqual([])
  await pc.close()
})

const publish = async (
  { core: { catalogueCopies } }: PharmacyPc,
  { serial = 0, version, products }: MasterCatalogueCopy,
) => {
  const half = products.length >> 1
  for (const [index, part] of [products.slice(0, half), products.slice(half)].entries()) {
    await catalogueCopies.keepPart(serial, index, JSON.stringify(part))
  }
  return catalogueCopies.load({ serial, version, parts: 2, manifest: `manifest ${serial}` })
}

test('stocked products outlive a copy that drops them, and the owner hears once what changed of the others', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  for (const { core } of [a, b]) await core.loadMasterCatalogue(ghanaCatalogueFixture)
  const stocked = ghanaCatalogueFixture.products.slice(0, 4)
  for (const {
    productId,
    packLevels: [{ name = '' } = {}],
  } of stocked) {
    await a.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: name, price: 100 }] })
  }
  await exchange(a, b)

  const [dropped, renamed, controlled, repacked, another] = ghanaCatalogueFixture.products as CatalogueProduct[]
  const copy = {
    serial: 1,
    version: 'one',
    products: [
      { ...renamed!, name: 'Acetaminophen' },
      { ...controlled!, controlled: true },
      { ...repacked!, packLevels: [...repacked!.packLevels, { name: 'tin', baseUnits: 500 }] },
      {
        ...another!,
        name: 'Not stocked',
        barcodes: [{ gtin: dropped!.barcodes[0]!.gtin, packLevel: another!.packLevels[0]!.name }],
      },
    ],
  }
  for (const pc of [a, b]) expect(await publish(pc, copy)).toBe(true)
  await exchange(a, b)

  const { rows } = await a.core.query({ type: 'productMerges' })
  expect(rows).toEqual([])
  expect(await a.core.query({ type: 'searchProducts', text: 'para' })).toMatchObject([
    { productId: dropped!.productId },
  ])
  expect(await a.core.query({ type: 'productByBarcode', gtin: dropped!.barcodes[0]!.gtin })).toMatchObject({
    product: { name: 'Not stocked' },
  })
  expect(await a.core.query({ type: 'productByBarcode', gtin: dropped!.barcodes[1]!.gtin })).toMatchObject({
    product: { productId: dropped!.productId },
  })
  // A new PC never held a copy with the product.
  const late = await openPc('late')
  for (const each of [{ ...copy, serial: 0, version: 'program' }, copy]) await late.core.loadMasterCatalogue(each)
  expect(await late.core.query({ type: 'searchProducts', text: 'para' })).toEqual([])
  await exchange(a, late)
  expect(await late.core.query({ type: 'searchProducts', text: 'para' })).toEqual(
    await a.core.query({ type: 'searchProducts', text: 'para' }),
  )
  for (const { gtin } of dropped!.barcodes) {
    expect(await late.core.query({ type: 'productByBarcode', gtin })).toEqual(
      await a.core.query({ type: 'productByBarcode', gtin }),
    )
  }
  for (const { db } of [a, b]) {
    const changes = db.selectFrom('exceptions').select(['count', 'subject', 'detail', 'span_key'])
    expect(await changes.where('kind', '=', 'catalogueChange').execute()).toEqual([
      { count: 2, subject: 'Acetaminophen 120mg/5ml, Amoxicillin 500mg', detail: 'class', span_key: 'catalogue:1' },
    ])
  }
  await Promise.all([a.close(), b.close(), late.close()])
})

test('a published copy is kept in parts until it is whole, loaded once, and refused for good when it is unfit', async () => {
  const pc = await openPc()
  const { catalogueCopies: copies } = pc.core
  expect(await publish(pc, { ...ghanaCatalogueFixture, serial: 5 })).toBe(true)
  expect([await copies.loaded(), await copies.partsHeld(5)]).toEqual(['manifest 5', [0, 1]])

  await copies.keepPart(6, 1, '[]')
  await expect(copies.load({ serial: 6, version: 'six', parts: 2, manifest: '' })).rejects.toThrow("aren't all held")
  await copies.keepPart(7, 0, 'no list')
  expect([await copies.partsHeld(5), await copies.partsHeld(6), await copies.part(7, 0)]).toEqual([
    [0, 1],
    [],
    'no list',
  ])
  expect(await copies.load({ serial: 7, version: 'seven', parts: 1, manifest: '' })).toBe(false)
  expect([await copies.refused(7), await copies.partsHeld(7), await copies.loaded()]).toEqual([true, [], 'manifest 5'])

  expect(await publish(pc, { ...ghanaCatalogueFixture, serial: 5 })).toBe(false)
  expect(await copies.refused(5)).toBe(false)
  for (let serial = 8; serial < 28; serial++) {
    await copies.keepPart(serial, 0, '[{}]')
    await copies.load({ serial, version: 'empty', parts: 1, manifest: '' })
  }
  expect([await copies.refused(7), await copies.refused(8), await copies.refused(27)]).toEqual([false, true, true])
  await expect(copies.keepPart(0, 0, '')).rejects.toMatchObject({ code: 'invalidCatalogue' })
  await pc.close()
})

test('a control character in a copy keeps no product from being stocked, nor the copy from being loaded', async () => {
  const [pc] = await openStaffedPcs('a')
  const odd = (text: string) => {
    const packLevels = [{ name: `${text}strip`, baseUnits: 10 }]
    return [{ ...paracetamol, name: `Para${text}cetamol`, packLevels, barcodes: [] }]
  }
  expect(await publish(pc, { serial: 1, version: 'one', products: odd('\0') })).toBe(true)
  const prices = [{ packLevel: 'strip', price: 600 }]
  await pc.core.execute({ type: 'addStockItem', productId: paracetamol.productId, prices })
  expect(await publish(pc, { serial: 2, version: 'two', products: odd('\u0001\u0002') })).toBe(true)
  await pc.close()
})

test('a copy that changes what is stocked waits while this PC may record nothing', async () => {
  let stopped = false
  const check = () => {
    if (stopped) throw new Error('Not now.')
  }
  const [pc] = await staffPcs(await openPc('a', { ownEntries: { ready: async () => {}, check } }))
  await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  const prices = [{ packLevel: 'strip', price: 600 }]
  await pc.core.execute({ type: 'addStockItem', productId: paracetamol.productId, prices })
  stopped = true
  const copy = { serial: 1, version: 'one', products: [{ ...paracetamol, name: 'Acetaminophen' }] }
  await expect(publish(pc, copy)).rejects.toThrow('Not now.')
  expect([await pc.core.catalogueCopies.refused(1), (await rowsOf(pc)).products.length]).toEqual([false, 46])
  stopped = false
  expect(await publish(pc, copy)).toBe(true)
  await pc.close()
})
