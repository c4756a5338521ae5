import { ghanaCatalogueFixture, ghanaCountryPack } from '@corvessa/country-pack-ghana'
import {
  bring,
  exchange,
  openPc,
  openStaffedPcs,
  openTill,
  type StaffedPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

const DAY = 86_400_000

const open = async () => {
  const [pc] = await openStaffedPcs('a')
  await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  return pc
}

const grid = async ({ core }: StaffedPc) =>
  (await core.query({ type: 'tiles' })).tiles.map(({ product, source }) => `${source} ${product.name}`)
const place = ({ core }: StaffedPc, productId: string, placement: 'auto' | 'pinned' | 'hidden') =>
  core.execute({ type: 'setTilePlacement', productId, placement })
const idOf = async ({ core }: StaffedPc, text: string) =>
  (await core.query({ type: 'searchProducts', text }))[0]!.productId

/** The pharmacy's own paracetamol, which the Master Catalogue lists too. */
const stockTwin = async ({ core }: StaffedPc) => {
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const facts = { name: 'Paracetamol', strength: '500mg', form: 'tablet', baseUnit: 'tablet', packLevels }
  const { productId } = await core.execute({ type: 'addLocalProduct', ...facts })
  const prices = [{ packLevel: 'strip', price: 500 }]
  return { productId, ...(await core.execute({ type: 'addStockItem', productId, prices })) }
}

test('a new pharmacy is offered the starter tiles, without those it hides and after those it pins', async () => {
  const pc = await open()
  const { tiles } = await pc.core.query({ type: 'tiles' })
  expect(tiles.map(({ product }) => product.productId)).toEqual(ghanaCountryPack.starterTiles)
  expect(tiles[0]).toMatchObject({ source: 'starter', sellableQuantity: null, counted: false })

  const [first, second, third] = ghanaCountryPack.starterTiles as [string, string, string]
  await place(pc, third, 'pinned')
  await place(pc, second, 'pinned')
  await place(pc, first, 'hidden')
  const ids = (await pc.core.query({ type: 'tiles' })).tiles.map(({ product }) => product.productId)
  expect(ids).toEqual([third, second, ...ghanaCountryPack.starterTiles.slice(3)])
  await pc.close()
})

test('twelve products can be pinned, and another once one of them is not', async () => {
  const pc = await open()
  const ids = ghanaCatalogueFixture.products.map(({ productId }) => productId)
  for (const id of ids.slice(0, 12)) await place(pc, id, 'pinned')
  const entries = (await pc.core.query({ type: 'entries' })).length
  await place(pc, ids[0]!, 'pinned')
  await expect(place(pc, ids[12]!, 'pinned')).rejects.toMatchObject({ code: 'tooManyPinnedTiles' })
  expect(await pc.core.query({ type: 'entries' })).toHaveLength(entries)
  await place(pc, ids[3]!, 'hidden')
  await place(pc, ids[12]!, 'pinned')
  await expect(place(pc, 'nothing', 'pinned')).rejects.toMatchObject({ code: 'unknownProduct' })
  await expect(place(pc, ids[0]!, 'big' as 'auto')).rejects.toMatchObject({ code: 'invalidSetting' })
  await pc.close()
})

test('what was pinned before it was merged is pinned as what it became, and can be unpinned', async () => {
  const pc = await open()
  const { productId: local, stockItemId } = await stockTwin(pc)
  // Its clock was ahead, and was put right.
  pc.clock.now += DAY
  await place(pc, local, 'pinned')
  pc.clock.now -= DAY
  const { rows } = await pc.core.query({ type: 'productMerges' })
  const { productId } = rows[0]!.product
  await pc.core.execute({ type: 'mergeProduct', stockItemId, productId })
  expect((await grid(pc))[0]).toBe('pinned Paracetamol')
  const tile = async () => (await pc.core.query({ type: 'product', productId })).tile
  expect(await tile()).toBe('pinned')

  await place(pc, productId, 'auto')
  expect(await tile()).toBe('auto')
  expect(await grid(pc)).not.toContain('pinned Paracetamol')
  const others = ghanaCatalogueFixture.products.map(product => product.productId).filter(id => id !== productId)
  for (const id of others.slice(0, 12)) await place(pc, id, 'pinned')
  expect((await grid(pc)).filter(tile => tile.startsWith('pinned'))).toHaveLength(12)
  await pc.close()
})

test('of placements made apart the later stands on both PCs, and the other is told as lost', async () => {
  const pcs = await openStaffedPcs('a', 'b')
  const [a, b] = pcs
  for (const pc of pcs) await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  const productId = await idOf(a, 'amox')
  b.clock.now += 60_000
  await place(b, productId, 'hidden')
  await place(a, productId, 'pinned')
  await exchange(a, b)
  for (const { core, db } of pcs) {
    expect(await core.query({ type: 'product', productId })).toMatchObject({ tile: 'hidden' })
    const lost = await db
      .selectFrom('exceptions')
      .select(['product_id', 'detail'])
      .where('kind', '=', 'lostChange')
      .execute()
    expect(lost).toEqual([{ product_id: productId, detail: 'tile.placement' }])
  }
  for (const pc of pcs) await pc.close()
})

/** The Monday after the PCs open, which is on Tuesday, 1 September, at eight in the morning in Accra. */
const MONDAY = Date.UTC(2026, 8, 7)

/** Records a void as a PC does to which the till was handed over. */
const recordVoid = (pc: StaffedPc, saleId: string) => {
  const by = pc.people.owner.staffMemberId
  const approval = { approvalId: 'v', requestedBy: by, approvedBy: by, approvedAt: 0, reason: 'other', note: null }
  const sale = { saleId, tillSessionId: 't', receiptNumber: 'A-1', total: 500, stock: [], payments: [] }
  return pc.write((_, add) => add('saleVoided', { voidId: `${pc.core.device.id} ${saleId}`, ...sale, approval }))
}

test('best sellers are those of the thirty days before this Monday, by the sales that held them', async () => {
  const [pc, other] = await openStaffedPcs('a', 'b')
  const [soap, gauze, cotton, tape] = await stockShelves(pc, ['soap', 'Gauze', 'Cotton', 'Tape'])
  await openTill(pc)
  const sellOne = async (...goods: (typeof soap)[]) => {
    const { saleId } = await sell(
      pc,
      goods.map(item => ({ ...item, quantity: 1 })),
    )
    return saleId
  }
  await sellOne(soap, soap, soap)
  await sellOne(gauze, cotton)
  await sellOne(cotton)
  const voided = await sellOne(cotton, tape)
  const best = async () => (await grid(pc)).filter(tile => tile.startsWith('bestSeller')).map(tile => tile.slice(11))

  pc.clock.now = MONDAY - 1
  expect(await best()).toEqual([])
  expect(await pc.core.query({ type: 'tiles' })).toMatchObject({ weekStarts: '2026-08-31', nextRefreshAt: MONDAY })
  pc.clock.now = MONDAY
  expect(await best()).toEqual(['Cotton', 'Gauze', 'soap', 'Tape'])
  expect(await pc.core.query({ type: 'tiles' })).toMatchObject({
    weekStarts: '2026-09-07',
    nextRefreshAt: MONDAY + 7 * DAY,
    countedFrom: '2026-08-08',
    countedTo: '2026-09-06',
  })
  // Sold this week, and voided this week: neither counts before the next one.
  await sellOne(soap)
  await recordVoid(pc, voided)
  expect(await best()).toEqual(['Cotton', 'Gauze', 'soap', 'Tape'])
  // Another void of the same sale, made last week on another PC, turns up.
  other.clock.now = MONDAY - 1
  await recordVoid(other, voided)
  await bring(other, pc)
  expect(await best()).toEqual(['Cotton', 'Gauze', 'soap'])
  pc.clock.now += 7 * DAY
  expect(await best()).toEqual(['Cotton', 'soap', 'Gauze'])
  pc.clock.now = MONDAY + 28 * DAY
  expect(await best()).toEqual(['soap'])
  for (const one of [pc, other]) await one.close()
})

test('a void that was heard of before its sale takes it out all the same', async () => {
  const [a, b, listener] = await openStaffedPcs('a', 'b', 'c')
  const [soap, gauze] = await stockShelves(a, ['Soap', 'Gauze'])
  await openTill(a)
  await sell(a, [{ ...gauze, quantity: 1 }])
  await recordVoid(b, (await sell(a, [{ ...soap, quantity: 1 }])).saleId)
  await bring(b, listener)
  await bring(a, listener)
  listener.clock.now = MONDAY
  expect(await grid(listener)).toEqual(['bestSeller Gauze'])
  for (const pc of [a, b, listener]) await pc.close()
})

test('where midnight is not that of UTC, the week ends at its own', async () => {
  const timeZone = 'Asia/Kolkata'
  const [pc] = await staffPcs(await openPc('a', { countryPack: { ...ghanaCountryPack, timeZone } }))
  const names = ['First', 'Last', 'Late', 'Soon'] as const
  const [first, last, late, soon] = await stockShelves(pc, names)
  await openTill(pc)
  const monday = MONDAY + 28 * DAY - 5.5 * 3_600_000
  for (const [goods, at] of [
    [late, monday - 30 * DAY - 1],
    [first, monday - 30 * DAY],
    [last, monday - 1],
    [soon, monday],
  ] as const) {
    pc.clock.now = at
    await sell(pc, [{ ...goods, quantity: 1 }])
  }
  expect(await grid(pc)).toEqual(['bestSeller First', 'bestSeller Last'])
  await pc.close()
})
