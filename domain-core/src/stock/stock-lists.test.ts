import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { exchange, openStaffedPcs, type StaffedPc, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let other: StaffedPc
let core: StaffedPc['core']

beforeEach(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  core = pc.core
  return async () => {
    await pc.close()
    await other.close()
  }
})

const deliver = (stockItemId: string, batches: [batchNumber: string, expiry: string, quantity: number][]) =>
  core.execute({
    type: 'recordDelivery',
    supplierInvoiceNumber: 'INV 2',
    lines: batches.map(([batchNumber, expiry, quantity]) => ({
      stockItemId,
      packLevel: 'strip',
      quantity,
      batchNumber,
      expiry,
      costPerPack: 1,
    })),
  })

test('of a stock item, the batches that hold something are shown, and the one that a sale would take', async () => {
  const [{ stockItemId }] = await stockShelves(pc, ['Soap'], { quantity: 0 })
  const shown = async () => {
    const { batches, pickedBatchId, ...rest } = await core.query({ type: 'stockItemBatches', stockItemId })
    return { ...rest, batches: batches.map(({ batchId, batchNumber }) => [batchNumber, batchId === pickedBatchId]) }
  }
  expect(await shown()).toEqual({ stockItemId, batches: [], sellableQuantity: 0, counted: false })
  await deliver(stockItemId, [
    ['B9', '2027-01-31', 1],
    ['B10', '2027-01-31', 2],
    ['old', '2026-08-31', 4],
  ])
  const batches = [
    ['old', false],
    ['B10', true],
    ['B9', false],
  ]
  expect(await shown()).toMatchObject({ batches, sellableQuantity: 30 })
  await pc.db.updateTable('batch_quantities').set({ quantity: 0, holds: 0 }).execute()
  expect(await shown()).toMatchObject({ batches: [['B10', true]] })
})

test('products are listed with what this pharmacy set for them, and narrowed by it', async () => {
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  const [soap] = await stockShelves(pc, ['aloe soap'])
  const all = await core.query({ type: 'products', limit: 200 })
  expect(all.total).toBe(ghanaCatalogueFixture.products.length + 1)
  const names = all.rows.map(({ name }) => name.toLowerCase())
  expect(names).toEqual(names.toSorted())
  const backwards = await core.query({ type: 'products', sort: 'nameDescending', limit: 200 })
  expect(backwards.rows).toEqual(all.rows.toReversed())

  const [listed] = all.rows.filter(({ source }) => source === 'catalogue')
  const { productId } = listed!
  await core.execute({ type: 'setTilePlacement', productId, placement: 'pinned' })
  await core.execute({ type: 'setReorderLevel', stockItemId: soap.stockItemId, reorderLevel: 40 })
  const only = async (filter: 'stocked' | 'notStocked' | 'local' | 'pinned' | 'hidden') =>
    (await core.query({ type: 'products', filter, limit: 200 })).rows
  expect(await only('stocked')).toMatchObject([{ name: 'aloe soap', tile: 'auto', reorderLevel: 40 }])
  expect(await only('local')).toEqual(await only('stocked'))
  expect(await only('notStocked')).toHaveLength(all.total - 1)
  expect(await only('pinned')).toMatchObject([{ productId, tile: 'pinned', stockItem: null, reorderLevel: null }])
  expect(await only('hidden')).toEqual([])
})

test('of reorder levels set apart the last stands, and setting what stands writes nothing', async () => {
  const [{ stockItemId }] = await stockShelves(pc, ['Soap'])
  await exchange(pc, other)
  const set = (at: StaffedPc, reorderLevel: unknown) =>
    at.core.execute({ type: 'setReorderLevel', stockItemId, reorderLevel: reorderLevel as number })
  for (const wrong of [0, 2.5, 10_000_001, '7', undefined]) {
    await expect(set(pc, wrong)).rejects.toThrow(
      'A reorder level is 1 to 10000000 Base Units, in whole units, or none.',
    )
  }
  await expect(core.execute({ type: 'setReorderLevel', stockItemId: 'x', reorderLevel: 1 }))
    .rejects //
    .toThrow('No Stock Item x here.')
  const written = async () => (await core.query({ type: 'entries' })).length
  const before = await written()
  await set(pc, null)
  expect(await written()).toBe(before)

  await set(pc, 10)
  other.clock.now += 60_000
  await set(other, 20)
  await exchange(pc, other)
  for (const at of [pc, other]) {
    const { rows } = await at.core.query({ type: 'products' })
    expect(rows).toMatchObject([{ reorderLevel: 20 }])
    const lost = await at.db.selectFrom('exceptions').selectAll().where('kind', '=', 'lostChange').execute()
    expect(lost).toMatchObject([{ detail: 'stockItem.reorderLevel', stock_item_id: stockItemId }])
  }
})
