import { type CatalogueProduct, ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { exchange, gtinOf, openStaffedPcs, type StaffedPc, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import type { ImportDecision, WorkbookRow } from './import-records.ts'

let pc: StaffedPc
let other: StaffedPc

beforeEach(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  for (const { core } of [pc, other]) await core.loadMasterCatalogue(ghanaCatalogueFixture)
  return () => Promise.all([pc.close(), other.close()])
})

const listed = (name: string): CatalogueProduct =>
  ghanaCatalogueFixture.products.find(product => product.name === name)!

const FILE = 'f1'

const match = async ({ core }: StaffedPc, cells: Partial<WorkbookRow>[], file = FILE) =>
  core.query({
    type: 'openingImportMatches',
    file,
    rows: cells.map((row, at) => ({ row: at + 2, quantity: 1, ...row })),
  })

/** Rows without a decision are products of the pharmacy's own. */
const take = async ({ core }: StaffedPc, rows: (Partial<WorkbookRow> & Partial<ImportDecision>)[], file = FILE) => {
  const decisions = rows.map(({ productId = null, packLevel, addAnother, ...cells }, at) => ({
    row: { row: at + 2, quantity: 1, ...(cells as Partial<WorkbookRow>) },
    productId,
    ...(packLevel !== undefined && { packLevel }),
    ...(addAnother !== undefined && { addAnother }),
  }))
  return (await core.execute({ type: 'importOpeningStock', file, rows: decisions })).rows
}

const ownProducts = async ({ db }: StaffedPc) =>
  db.selectFrom('products').select(['name', 'base_unit', 'pack_levels']).orderBy('name').execute()

const held = async ({ db }: StaffedPc) =>
  (await db.selectFrom('stock_item_quantities').select('quantity').orderBy('quantity').execute()).map(
    ({ quantity }) => quantity,
  )

test('a row is matched by its barcode, by its name, or taken for something new', async () => {
  const { productId, barcodes } = listed('Paracetamol')
  const { gtin, packLevel } = barcodes[0]!
  const rows = await match(pc, [
    { name: 'anything', barcode: gtin },
    { name: 'Paracetamol 500mg tabs', pack: 'Strips' },
    { name: 'Paracetmol 500mg', pack: 'strip' },
    { name: 'Paracetamol 500mg tablets', pack: 'pallet' },
    { name: 'Paracetamol 500mg tablets', pack: 'strip', barcode: '123' },
    { name: 'Garden chair', barcode: gtinOf(7) },
    { name: 'Garden chair', quantity: 'two' },
    { name: 'GRAND TOTAL:', quantity: 94, price: 812 },
    { name: 'OVERALL TOTAL (GHS)', quantity: 94 },
    { name: 'Shelf 3 totals:', quantity: 94 },
    { name: 'Totalac drink', price: 8 },
    { name: 'Colgate Total 100ml', price: 8 },
  ])
  expect(
    rows.map(({ row, by, candidates: [first], status, problem, problemValue }) => [
      row,
      by,
      first?.productId === productId ? `${first.confidence} ${first.packLevel}` : (first ?? null),
      status,
      problem,
      problemValue,
    ]),
  ).toEqual([
    [2, 'barcode', `100 ${packLevel}`, 'matched', null, null],
    [3, 'name', '100 strip', 'matched', null, null],
    [4, 'name', '75 strip', 'unsure', null, null],
    [5, 'name', '100 null', 'unsure', 'pickPack', null],
    [6, 'name', '100 strip', 'unsure', 'badBarcode', '123'],
    [7, null, null, 'new', null, null],
    [8, null, null, 'invalid', 'badQuantity', 'two'],
    [9, null, null, 'unsure', 'isTotal', null],
    [10, null, null, 'unsure', 'isTotal', null],
    [11, null, null, 'unsure', 'isTotal', null],
    [12, null, null, 'new', null, null],
    [13, null, null, 'new', null, null],
  ])
})

test("a product is matched as the search shows it: the pharmacy's own until it is merged, then the catalogue's", async () => {
  const { productId, name, strength, form, baseUnit } = listed('Ibuprofen')
  const packLevels = [{ name: 'strip', baseUnits: 12 }]
  const local = await pc.core.execute({ type: 'addLocalProduct', name, strength, form, baseUnit, packLevels })
  const prices = [{ packLevel: 'strip', price: 500 }]
  const { stockItemId } = await pc.core.execute({ type: 'addStockItem', ...local, prices })
  await pc.core.execute({ type: 'linkBarcode', ...local, packLevel: 'strip', gtin: gtinOf(8) })
  const printed = Object.fromEntries(listed('Ibuprofen').barcodes.map(({ packLevel, gtin }) => [packLevel, gtin]))
  const rows = [
    { name: `${name} ${strength}`, pack: 'strip' },
    { name: 'x', barcode: gtinOf(8) },
    // This barcode was printed for a strip of another size.
    { name: 'x', barcode: printed.strip! },
  ]
  const found = async () =>
    (await match(pc, rows)).map(({ candidates, status }) => [
      candidates.map(candidate => candidate.productId),
      candidates[0]!.stocked,
      status,
    ])
  const as = (id: string) => [
    [[id], true, 'matched'],
    [[id], true, 'matched'],
    [[id], true, 'unsure'],
  ]
  expect(await found()).toEqual(as(local.productId))
  // The pharmacy's own product has no box.
  const [box] = await match(pc, [{ name: 'x', barcode: printed.box! }])
  expect(box).toMatchObject({ problem: 'pickPack', candidates: [{ ...local, packLevel: null }] })
  const lost = { name: 'x', productId, packLevel: 'box', price: 5 }
  expect(await take(pc, [lost])).toMatchObject([{ problem: 'pickPack' }])
  // A row that still names the local product is taken in for the merged one, and counted once.
  await pc.core.execute({ type: 'mergeProduct', stockItemId, productId })
  expect(await found()).toEqual(as(productId))
  const [outcome] = await take(pc, [{ name: 'x', productId: local.productId, packLevel: 'strip', quantity: 2 }])
  expect(outcome).toMatchObject({ outcome: 'imported', productId, newProduct: false })
  expect(await held(pc)).toEqual([24])
  expect(await take(pc, [{ name: `${name} ${strength}`, pack: 'strip' }], 'f2')).toMatchObject([{ problem: 'counted' }])
})

test('a misspelt name is found among thousands of products of its strength', async () => {
  const { barcodes, productId, ...product } = listed('Paracetamol')
  const others = Array.from({ length: 300 }, (_, at) => ({
    ...product,
    productId: `other-${at}`,
    name: `Other ${at}`,
    barcodes: [],
  }))
  const products = [...others, { ...product, productId, barcodes }]
  await pc.core.loadMasterCatalogue({ version: 'larger', serial: 2, products })
  const [row] = await match(pc, [{ name: 'Paracetmol 500mg', pack: 'strip' }])
  expect(row).toMatchObject({ status: 'unsure', candidates: [{ productId, confidence: 75 }] })
})

test('a strength without its unit puts the product of that strength first', async () => {
  const rows = await match(pc, [{ name: 'Amoxicillin 250 caps' }, { name: 'Amoxicillin 500 caps' }])
  expect(rows.map(({ candidates }) => candidates[0]!.strength)).toEqual(['250mg', '500mg'])
})

test('the rows of one name become one product, each in its own pack', async () => {
  const name = 'Shea butter  soap'
  const outcomes = await take(pc, [
    { name, pack: 'Boxes', unitsPerPack: 12, unit: 'bar', quantity: 2, price: 90, batch: 'B1', expiry: '03/2027' },
    { name: 'shea BUTTER soap', pack: 'bar', quantity: 5, cost: 4 },
    { name, pack: 'box', unitsPerPack: 10 },
    { name, pack: 'box', unitsPerPack: 12, quantity: 1 },
    { name: 'Chair', quantity: 3 },
  ])
  expect(outcomes.map(({ row, outcome, problem, newProduct }) => [row, outcome, problem, newProduct])).toEqual([
    [2, 'imported', null, true],
    [3, 'imported', null, true],
    [4, 'refused', 'packClash', false],
    [5, 'imported', null, true],
    [6, 'refused', 'needsPrice', false],
  ])
  const packLevels = [
    { name: 'box', baseUnits: 12 },
    { name: 'bar', baseUnits: 1 },
  ]
  expect(await ownProducts(pc)).toEqual([
    { name: 'Shea butter soap', base_unit: 'bar', pack_levels: JSON.stringify(packLevels) },
  ])
  expect(await held(pc)).toEqual([41])
})

test('a carton of which nobody says what it holds isn’t one bottle, nor a strip one tablet', async () => {
  const water = { name: 'Water', pack: 'bottle', quantity: 7, price: 3 }
  const carton = { name: 'Water', pack: 'carton', quantity: 3, price: 24 }
  const unsized = { outcome: 'refused', problem: 'unsized' }
  expect(await take(pc, [carton, water])).toMatchObject([unsized, unsized])
  const strip = { name: 'Adom tabs', pack: 'strip', quantity: 5, price: 2 }
  const box = { name: 'Adom tabs', pack: 'box', unitsPerPack: 100, unit: 'tablet', quantity: 3, price: 18 }
  expect(await take(pc, [strip, box])).toMatchObject([unsized, unsized])
  expect(await take(pc, [{ ...carton, unitsPerPack: 12 }, water])).toMatchObject([{ newProduct: true }, {}])
  expect(await held(pc)).toEqual([43])
})

test('single tablets of what is sold in strips are counted as such, and their price is no strip’s', async () => {
  const { productId } = listed('Paracetamol')
  const tablets = { name: 'x', productId, packLevel: 'tablet', quantity: 305, cost: 0.1, price: 0.25, batch: 'B1' }
  expect(await take(pc, [tablets])).toMatchObject([{ problem: 'needsPrice' }])
  const strip = { name: 'x', productId, packLevel: 'strip', quantity: 0, price: 2 }
  expect(await take(pc, [tablets, strip])).toMatchObject([{ outcome: 'imported' }, {}])
  expect(await held(pc)).toEqual([305])
  const [stocked] = await pc.core.query({ type: 'searchStockItems', text: 'para' })
  expect(stocked!.prices).toEqual([{ packLevel: 'strip', price: 200 }])
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: stocked!.stockItemId })
  expect(batches).toMatchObject([{ batchNumber: 'B1', quantity: 305, costPerPack: null }])
})

test('one workbook counts once, at whichever PCs it is imported', async () => {
  const rows = [
    { name: 'Shea soap', pack: 'box', unitsPerPack: 12, quantity: 2, price: 90 },
    {
      name: 'Paracetamol 500mg',
      productId: listed('Paracetamol').productId,
      packLevel: 'strip',
      quantity: 3,
      price: 5,
    },
  ]
  const [soap] = await take(pc, rows)
  expect(await take(other, rows)).toMatchObject([{ outcome: 'imported', productId: soap!.productId }, {}])
  await exchange(pc, other)
  for (const here of [pc, other]) {
    expect(await ownProducts(here)).toHaveLength(1)
    expect(await held(here)).toEqual([24, 30])
    expect(await take(here, rows)).toMatchObject([{ problem: 'imported' }, { problem: 'imported' }])
  }
  expect(await match(pc, rows)).toMatchObject([{ status: 'imported' }, { status: 'imported' }])
  // Another file with the same rows isn't known as the same workbook.
  expect(await match(pc, rows, 'f2')).toMatchObject([{ status: 'counted' }, { status: 'counted' }])
  expect(await take(pc, rows, 'f2')).toMatchObject([{ problem: 'counted' }, { problem: 'counted' }])
  const [another] = await take(pc, [{ ...rows[0], addAnother: true }], 'f2')
  expect(another).toMatchObject({ outcome: 'imported', newProduct: true })
  expect(await ownProducts(pc)).toHaveLength(2)
})

test('the rest of a workbook is matched as it was before a part of it went in', async () => {
  const soap = { unitsPerPack: 12, pack: 'box', price: 9 }
  const rows = [
    { name: 'Adom shea soap 100g', ...soap },
    { name: 'Adom shea soap 250g', ...soap },
    { name: 'Adom shea soap 100g', ...soap, unitsPerPack: 10 },
  ]
  const statuses = async (file?: string) => (await match(pc, rows, file)).map(({ status }) => status)
  expect(await statuses()).toEqual(['new', 'new', 'new'])
  expect(await take(pc, rows.slice(0, 1))).toMatchObject([{ newProduct: true }])
  expect(await statuses()).toEqual(['imported', 'new', 'counted'])
  // A corrected workbook is another file with the same names.
  expect(await statuses('f2')).toEqual(['counted', 'new', 'counted'])
  expect(await match(pc, rows.slice(1, 2), 'f3')).toMatchObject([{ status: 'unsure' }])
})

test('a product that is refused keeps no other from going in', async () => {
  const refused = { name: 'Chair', price: 9, batch: 'x'.repeat(50) }
  const outcomes = await take(pc, [refused, { name: 'Soap', price: 9 }, { ...refused, batch: 'B2' }])
  const problem = { outcome: 'refused', problem: 'refused', detail: expect.stringContaining('at most 40 characters') }
  expect(outcomes).toMatchObject([problem, { outcome: 'imported' }, problem])
  expect(await take(pc, [refused])).toMatchObject([problem])
  expect((await ownProducts(pc)).map(({ name }) => name)).toEqual(['Soap'])
})

test('who may not both stock and count things imports nothing', async () => {
  await stockShelves(pc, ['Soap'])
  await pc.signIn('seller')
  await expect(match(pc, [])).rejects.toMatchObject({ code: 'notPermitted' })
  await expect(take(pc, [{ name: 'Chair', price: 1 }])).rejects.toMatchObject({ code: 'notPermitted' })
  await pc.signIn('storekeeper')
  expect(await take(pc, [{ name: 'Chair', price: 1 }])).toMatchObject([{ outcome: 'imported' }])
  await pc.core.execute({ type: 'signOut' })
  await expect(take(pc, [{ name: 'Table', price: 1 }])).rejects.toMatchObject({ code: 'notSignedIn' })
})

test.each([
  [{ file: '' }, 'Say which workbook this is.'],
  [{ rows: {} }, 'Send the rows to import.'],
  [{ rows: Array(20_001).fill({}) }, 'Send at most 20000 rows at a time.'],
  [{ rows: [{ row: { row: 0.5 }, productId: null }] }, 'Each row needs its number.'],
  [{ rows: [{ row: { row: 1 } }] }, "Name each row's Product, or none."],
  [
    { rows: [{ row: { row: 1 }, productId: null, addAnother: 1 }] },
    'Say whether to add another Product, or leave it out.',
  ],
  [{ rows: Array(2).fill({ row: { row: 1 }, productId: null }) }, 'Each row comes once.'],
  [
    { by: 'who began it', rows: [{ row: { row: 2, name: 'Chair', quantity: 1, price: 1 }, productId: null }] },
    'Somebody else is signed in.',
  ],
])('of %o nothing is imported', async (asked, sentence) => {
  const command = { type: 'importOpeningStock', file: FILE, rows: [], ...asked } as const
  await expect(pc.core.execute(command as never)).rejects.toThrow(sentence)
})
