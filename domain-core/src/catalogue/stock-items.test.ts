import { ghanaCatalogueFixture, type MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import { bring, exchange, openPc, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import type { SeenPrice } from './prices/price-reviews.ts'

let pc: StaffedPc
let core: StaffedPc['core']

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  core = pc.core
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  return () => pc.close()
})

const [paracetamol] = ghanaCatalogueFixture.products as [MasterCatalogueCopy['products'][number]]
const { productId } = paracetamol

const stock = (prices: [packLevel: string, price: number][], more: object = {}) =>
  core.execute({
    type: 'addStockItem',
    productId,
    prices: prices.map(([packLevel, price]) => ({ packLevel, price })),
    ...more,
  })
const price = (stockItemId: string, packLevel: string, amount: number) =>
  core.execute({ type: 'priceStockItemLevel', stockItemId, packLevel, price: amount })
const toReview = async (question: object = {}) => {
  const { rows } = await core.query({ type: 'pricesToReview', ...question })
  return rows.map(({ packLevel, state }) => `${packLevel} ${state}`)
}
const pricesOf = async (stockItemId: string) => {
  const [item] = await core.query({ type: 'searchStockItems', text: 'para' })
  expect(item).toMatchObject({ stockItemId })
  return item!.prices.map(({ packLevel, price }) => `${packLevel} ${price}`)
}

/** Loads a newer copy in which paracetamol has these packs. */
const changePacks = (serial: number, packs: Record<string, number>) => {
  const packLevels = Object.entries(packs).map(([name, baseUnits]) => ({ name, baseUnits }))
  const products = [{ ...paracetamol, packLevels, barcodes: [] }]
  return core.loadMasterCatalogue({ version: `copy ${serial}`, serial, products })
}

/** A barcode that was scanned into the price's field. */
const SCANNED = 36_000_291_452

test.each([
  [[], 'A Stock Item needs a price for at least one Pack Level.'],
  [[['pallet', 5]], 'The Product has no Pack Level "pallet".'],
  [
    [
      ['box', 4500],
      ['Boxes', 4000],
    ],
    'Pack Level "box" is priced twice.',
  ],
  [[['box', 2.5]], "Prices are whole numbers of the currency's minor units, zero or more."],
  [[['box', SCANNED]], 'look at the price again'],
] as [[string, number][], string][])('a product is not stocked at %j', async (prices, sentence) => {
  await expect(stock(prices)).rejects.toThrow(sentence)
})

test('a product is stocked once, and each of its packs priced once', async () => {
  const { stockItemId } = await stock([['Boxes', 4500]])
  expect(stockItemId).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-8[0-9a-f]{3}-8[0-9a-f]{3}-[0-9a-f]{12}$/)
  await expect(stock([['box', 4500]])).rejects.toThrow('This Pharmacy already has a Stock Item for that Product.')
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(0)
  await expect(core.query({ type: 'stockItemQuantity', stockItemId: 'x' })).rejects.toThrow('No Stock Item x.')

  await pc.signIn('seller')
  await price(stockItemId, 'strips', 0)
  expect(await pricesOf(stockItemId)).toEqual(['box 4500', 'strip 0'])
  await expect(price(stockItemId, 'Strip', 700)).rejects.toThrow('That Pack Level has a price already')
  await expect(price(stockItemId, 'pallet', 700)).rejects.toThrow('The Product has no Pack Level "pallet".')
  await expect(price('x', 'strip', 700)).rejects.toThrow('No Stock Item x here.')
  await expect(price(stockItemId, 'strip', -1)).rejects.toThrow('Name a Stock Item, one of its Pack Levels')
  await expect(price(stockItemId, 'strip', SCANNED)).rejects.toThrow('look at the price again')
})

test('prices set at the counter wait until someone who may set prices has looked at them as they are', async () => {
  await pc.signIn('seller')
  const { stockItemId } = await stock([['box', 4500]], { atSale: false })
  await price(stockItemId, 'strip', 700)
  await expect(toReview()).rejects.toThrow("You don't have permission to do that.")

  await pc.signIn('storekeeper')
  const seen = { stockItemId, packLevel: 'strip', state: '700' }
  const review = (...seen: SeenPrice[]) => core.execute({ type: 'markPricesReviewed', seen })
  expect(await toReview({ sort: 'name', text: 'para' })).toEqual(['box 4500', 'strip 700'])
  expect(await toReview({ text: 'amox' })).toEqual([])
  expect((await core.query({ type: 'pricesToReview', limit: 1 })).rows).toEqual([
    {
      stockItemId,
      productId,
      name: 'Paracetamol',
      strength: '500mg',
      baseUnit: 'tablet',
      packLevel: 'box',
      price: 4500,
      state: '4500',
      others: [],
      pricedBy: pc.people.seller.staffMemberId,
      pricedByName: 'Esi Owusu',
      at: pc.clock.now,
    },
  ])
  expect(await review({ ...seen, state: '700/650' })).toEqual({ reviewed: 0 })
  expect(await review(seen, seen)).toEqual({ reviewed: 1 })
  expect(await toReview()).toEqual(['box 4500'])
  for (const wrong of [[], Array(501).fill(seen), [{ ...seen, state: '7'.repeat(201) }]]) {
    await expect(review(...wrong)).rejects.toThrow('Name 1 to 500 prices to mark looked over, as they were seen.')
  }
  expect(await core.ownerReads.setupProgress()).toEqual({
    stockItems: 1,
    counted: 0,
    unknownExpiryBatches: 0,
    pricesToReview: 1,
  })
})

test('PCs apart that both stock a product hold one stock item, and the rival price waits again', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const items = []
  for (const [pc, price] of [
    [a, 4500],
    [b, 4400],
  ] as const) {
    await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
    pc.clock.now += 60_000
    const prices = [{ packLevel: 'box', price }]
    items.push(await pc.core.execute({ type: 'addStockItem', productId, prices, atSale: true }))
  }
  expect(items[0]).toEqual(items[1])
  const seen = [{ ...items[0]!, packLevel: 'box', state: '4500' }]
  expect(await a.core.execute({ type: 'markPricesReviewed', seen })).toEqual({ reviewed: 1 })
  await exchange(a, b)
  for (const { core, close } of [a, b]) {
    const { rows } = await core.query({ type: 'pricesToReview' })
    expect(rows).toMatchObject([{ price: 4500, state: '4500/4400', others: [4400] }])
    await close()
  }
})

test('a pack that the pharmacy added keeps its size and price when the catalogue has another by that name', async () => {
  await changePacks(1, { strip: 10 })
  await core.execute({ type: 'addPackLevel', productId, packLevel: { name: 'Tray', baseUnits: 30 } })
  await changePacks(2, { strip: 10, tray: 50 })
  const { stockItemId } = await stock([
    ['tray', 1500],
    ['strip', 600],
  ])
  expect(await pricesOf(stockItemId)).toEqual(['Tray 1500', 'strip 600'])
  const { packLevels } = await core.query({ type: 'product', productId })
  expect(packLevels).toEqual([
    { name: 'strip', baseUnits: 10 },
    { name: 'Tray', baseUnits: 30 },
  ])
  expect(await shown()).toEqual([])
})

test('a pack that was priced here keeps its size and price when another pharmacy adds one by that name', async () => {
  const { stockItemId } = await stock([['box', 4500]])
  await changePacks(1, { strip: 10, box: 100, carton: 1000 })
  await price(stockItemId, 'carton', 40_000)
  const packLevel = { name: 'Cartons', baseUnits: 500 }
  const at = '09007199254740992|another pharmacy|000000000001'
  const items = [{ kind: 'packLevel', at, productId, packLevel, pharmacyId: 'another' }]
  await core.contributionPages.take({ after: 0, items, text: JSON.stringify({ items }), epoch: 'first', since: 1 })
  expect(await pricesOf(stockItemId)).toEqual(['box 4500', 'carton 40000'])
  const { packLevels } = await core.query({ type: 'product', productId })
  expect(packLevels.at(-1)).toEqual({ name: 'carton', baseUnits: 1000 })

  // A broken PC adds a product of its own under the same id.
  const forged = { productId, businessId: core.device.businessId, strength: null, form: null, baseUnit: 'tablet' }
  await pc.write((_, add) =>
    add('localProductAdded', { ...forged, name: 'Other', packLevels: [{ name: 'strip', baseUnits: 7 }] }),
  )
  expect(await pricesOf(stockItemId)).toEqual(['box 4500', 'carton 40000'])
})

const shown = async (declined = false) => {
  const { rows } = await core.query({ type: 'packLevelChanges', declined })
  return rows.map(({ changes }) => changes)
}
const decide = (type: 'acceptPackLevels' | 'declinePackLevels', stockItemId: string, packs: Record<string, number>) =>
  core.execute({
    type,
    stockItemId,
    levels: Object.entries(packs).map(([name, baseUnits]) => ({ name, baseUnits })),
  })

test("the catalogue's new packs are used, or the pharmacy's own kept until they change again", async () => {
  const { stockItemId } = await stock([
    ['box', 4500],
    ['strip', 600],
  ])
  await changePacks(1, { carton: 1000, strip: 10, box: 100 })
  expect(await shown()).toEqual([])
  await price(stockItemId, 'cartons', 40_000)
  expect(await pricesOf(stockItemId)).toEqual(['box 4500', 'strip 600', 'carton 40000'])

  const first = { strip: 10, box: 120 }
  await changePacks(2, first)
  const change = [
    { name: 'box', from: 100, to: 120 },
    { name: 'carton', from: 1000, to: null },
  ]
  expect(await shown()).toEqual([change])
  const otherwise: Record<string, number>[] = [
    { box: 120, strip: 10 },
    { strip: 10, Box: 120 },
  ]
  for (const packs of otherwise) {
    await expect(decide('acceptPackLevels', stockItemId, packs)).rejects.toThrow('The Pack Levels changed again')
  }
  await expect(decide('acceptPackLevels', stockItemId, {})).rejects.toThrow('the Pack Levels that were shown.')
  await decide('declinePackLevels', stockItemId, first)
  expect([await shown(), await shown(true)]).toEqual([[], [change]])
  await expect(decide('declinePackLevels', stockItemId, first)).rejects.toThrow('or were decided already.')

  const second = { box: 120 }
  await changePacks(3, second)
  expect(await shown()).toEqual([[{ name: 'strip', from: 10, to: null }, ...change]])
  await decide('acceptPackLevels', stockItemId, second)
  expect([await shown(), await shown(true)]).toEqual([[], []])
  expect(await pricesOf(stockItemId)).toEqual([])

  await price(stockItemId, 'box', 5000)
  await changePacks(4, { box: 100 })
  await decide('acceptPackLevels', stockItemId, { box: 100 })
  expect(await pricesOf(stockItemId)).toEqual(['box 4500'])
})

test('a pack that went with its price, as another PC chose the packs by a slow clock, is sold at the price typed since', async () => {
  const slow = await openPc('b')
  slow.clock.now -= 3_600_000
  const { stockItemId } = await stock([
    ['box', 4500],
    ['strip', 600],
  ])
  await exchange(pc, slow)
  await slow.core.execute({ type: 'signIn', ...pc.people.owner })
  const levels = [{ name: 'box', baseUnits: 120 }]
  const products = [{ ...paracetamol, packLevels: levels, barcodes: [] }]
  await slow.core.loadMasterCatalogue({ version: 'without strips', serial: 1, products })
  await slow.core.execute({ type: 'acceptPackLevels', stockItemId, levels })
  await exchange(pc, slow)
  expect(await pricesOf(stockItemId)).toEqual([])
  await price(stockItemId, 'strip', 650)
  expect(await pricesOf(stockItemId)).toEqual(['strip 650'])
  await slow.close()
})

test("the pharmacy's own product becomes the catalogue's once that lists it", async () => {
  const [pc] = await openStaffedPcs('b')
  const { core } = pc
  const packLevels = [
    { name: 'strip', baseUnits: 10 },
    { name: 'box', baseUnits: 120 },
  ]
  const facts = { name: 'PARACETAMOL', strength: ' 500MG', form: 'tabs', baseUnit: 'tablets', packLevels }
  const local = await core.execute({ type: 'addLocalProduct', ...facts })
  const prices = [{ packLevel: 'box', price: 5000 }]
  const { stockItemId } = await core.execute({ type: 'addStockItem', productId: local.productId, prices })
  const other = await core.execute({ type: 'addLocalProduct', ...facts, name: 'Gauze' })
  await core.execute({ type: 'addStockItem', productId: other.productId, prices })
  expect((await core.query({ type: 'productMerges' })).rows).toEqual([])

  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  const { rows, total } = await core.query({ type: 'productMerges', text: 'para' })
  expect(total).toBe(1)
  expect(rows).toMatchObject([
    {
      stockItemId,
      local: { productId: local.productId, name: 'PARACETAMOL' },
      product: { productId, name: 'Paracetamol' },
      via: 'product',
      quantity: 0,
      keptLevels: [{ name: 'box', baseUnits: 120, catalogueBaseUnits: 100 }],
    },
  ])
  await core.execute({ type: 'mergeProduct', stockItemId, productId })
  await expect(core.execute({ type: 'declineProductMerge', stockItemId, productId })).rejects.toThrow(
    "That merge isn't suggested now: it was decided, or the Products no longer match.",
  )
  expect(await core.query({ type: 'product', productId })).toMatchObject({
    source: 'catalogue',
    packLevels,
    stockItem: { stockItemId, prices },
  })
  await expect(core.execute({ type: 'addStockItem', productId: local.productId, prices })).rejects.toThrow(
    'This Pharmacy already has a Stock Item for that Product.',
  )
  const changes = await core.query({ type: 'packLevelChanges', text: 'para 500' })
  expect(changes.rows).toMatchObject([{ kept: packLevels, changes: [{ name: 'box', from: 120, to: 100 }] }])
  expect((await core.query({ type: 'pricesToReview', text: 'para', sort: 'name' })).total).toBe(0)
  expect(await core.ownerReads.setupProgress()).toMatchObject({ stockItems: 2, pricesToReview: 0 })

  // A PC that joins after the catalogue has dropped the product knows it as the others do.
  const late = await openPc('late')
  await late.core.loadMasterCatalogue({ version: 'without it', serial: 1, products: [] })
  await bring(pc, late)
  const scan = { type: 'productByBarcode', gtin: paracetamol.barcodes[0]!.gtin } as const
  expect(await late.core.query(scan)).toEqual(await core.query(scan))
  await Promise.all([pc.close(), late.close()])
})

test('two products that were kept apart are never suggested again', async () => {
  const { name, strength, form, baseUnit, packLevels } = paracetamol
  const twin = { name, strength, form, baseUnit, packLevels: [...packLevels] }
  const { productId: local } = await core.execute({ type: 'addLocalProduct', ...twin })
  const prices = [{ packLevel: 'strip', price: 600 }]
  const { stockItemId } = await core.execute({ type: 'addStockItem', productId: local, prices })
  await core.execute({ type: 'declineProductMerge', stockItemId, productId })
  expect((await core.query({ type: 'productMerges' })).total).toBe(0)
  await expect(core.execute({ type: 'mergeProduct', stockItemId, productId })).rejects.toThrow("isn't suggested now")
})

test('a stock item that lost its place to one stocked on another PC is not offered merges that would do nothing', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { name, strength, form, baseUnit, packLevels } = paracetamol
  const products = [paracetamol, { ...paracetamol, productId: 'listed twice', barcodes: [] }]
  for (const { core } of [a, b]) await core.loadMasterCatalogue({ version: 'with a double', serial: 1, products })
  const prices = [{ packLevel: 'strip', price: 600 }]
  const twin = { name, strength, form, baseUnit, packLevels: [...packLevels] }
  const local = await a.core.execute({ type: 'addLocalProduct', ...twin })
  const { stockItemId } = await a.core.execute({ type: 'addStockItem', productId: local.productId, prices })
  expect((await a.core.query({ type: 'productMerges' })).total).toBe(2)
  await a.core.execute({ type: 'mergeProduct', stockItemId, productId })
  await b.core.execute({ type: 'addStockItem', productId, prices })
  await exchange(a, b)
  for (const { core, close } of [a, b]) {
    expect(await core.query({ type: 'product', productId: local.productId })).toMatchObject({
      stockItem: { stockItemId },
    })
    expect((await core.query({ type: 'productMerges' })).total).toBe(0)
    await close()
  }
})
