import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { type Happening, hearInEveryOrder, openPc, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']
let batchId: string

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  core = pc.core
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  const { productId } = ghanaCatalogueFixture.products[0]!
  const prices = [{ packLevel: 'box', price: 4500 }]
  const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
  const line = { stockItemId, packLevel: 'strip', quantity: 3, expiry: '2027-03-31', costPerPack: 400 }
  const lines = ['PX1', 'PX2'].map(batchNumber => ({ ...line, batchNumber }))
  const delivered = await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines })
  batchId = delivered.batchIds[0]!
  return () => pc.close()
})

const correct = async (to: { batchNumber?: string; expiry?: string }, approved: object = to) => {
  const request = { batchNumber: null, expiry: null, ...approved }
  const approvalId = await pc.approve({ kind: 'batchCorrection', batchId, ...request }, { reason: 'misreadPack' })
  return core.execute({ type: 'correctBatch', batchId, ...to, approvalId })
}

test('a batch is corrected as approved, by whoever asked, and its history tells from what to what', async () => {
  await pc.signIn('storekeeper')
  await correct({ batchNumber: ' px1 ', expiry: '2026-02' }, { batchNumber: 'px1', expiry: '2026-02-28' })
  await expect(correct({ batchNumber: 'px1', expiry: '2026-05' }, { batchNumber: 'px1', expiry: '2026-06' }))
    .rejects //
    .toMatchObject({ code: 'invalidApproval' })
  await correct({ batchNumber: 'px1', expiry: '2028-02' })
  expect(await core.query({ type: 'batchHistory', batchId })).toMatchObject({
    batchNumber: 'px1',
    expiry: '2028-02-29',
    changes: [
      {
        entryType: 'batchCorrected',
        batchNumber: { from: 'PX1', to: 'px1' },
        expiry: { from: '2027-03-31', to: '2026-02-28' },
        staffName: 'Yaw Asante',
        approval: { reason: 'misreadPack', approvedByName: 'Ama Mensah' },
      },
      { batchNumber: null, expiry: { from: '2026-02-28', to: '2028-02-29' } },
    ],
  })
  const flagged = await pc.db
    .selectFrom('exceptions')
    .select('batch_number')
    .where('kind', '=', 'batchCorrection')
    .execute()
  expect(flagged).toEqual([{ batch_number: 'px1' }, { batch_number: 'px1' }])
})

test.each([
  [{ batchId: 'x' }, 'No Batch x.'],
  [{ batchNumber: ' ' }, "A batch number can't be taken away."],
  [{ batchNumber: 'x'.repeat(41) }, 'A batch number is at most 40 characters.'],
  [{ expiry: null }, "An expiry can't be taken away."],
  [{ expiry: '' }, 'Give the expiry printed on the pack: a date, or a month and year.'],
  [{ expiry: '2026-13' }, 'An expiry is a date (YYYY-MM-DD), a month and year (YYYY-MM), or left out.'],
  [{}, 'That is what the Batch says already.'],
  [{ batchNumber: 'px2' }, 'Another Batch of this Stock Item is numbered px2.'],
])('a correction to %j is refused before anybody approves it', async (change, sentence) => {
  const correction = { batchId, batchNumber: 'PX1', expiry: '2027-03-31', ...change }
  await expect(core.query({ type: 'batchCorrectionCheck', ...correction })).rejects.toThrow(sentence)
  await expect(core.execute({ type: 'correctBatch', ...correction, approvalId: '' })).rejects.toThrow(sentence)
})

test('whoever receives stock adds a missing expiry, once', async () => {
  await pc.signIn('storekeeper')
  const add = (expiry: string) => core.execute({ type: 'addBatchExpiry', batchId, expiry })
  await expect(add('')).rejects.toThrow('Give the expiry printed on the pack')
  await expect(add('2027-01')).rejects.toThrow('This Batch has an expiry already: a manager corrects it.')
  await pc.db.updateTable('batches').set({ expiry: null }).execute()
  expect(await add('2028-02')).toEqual({ expiry: '2028-02-29' })
  const { expiry, changes } = await core.query({ type: 'batchHistory', batchId })
  expect(expiry).toBe('2028-02-29')
  expect(changes).toMatchObject([
    { entryType: 'batchExpiryAdded', batchNumber: null, expiry: { from: null }, approval: null },
  ])

  await pc.signIn('owner')
  await core.execute({ type: 'changeRole', roleId: 'counterStaff', permissions: ['sell'] })
  await pc.signIn('seller')
  await expect(core.query({ type: 'batchHistory', batchId })).rejects.toThrow(
    "Esi Owusu can't see the stock's Batches.",
  )
})

test('the correction made last stands, also when heard of before the delivery, and stock follows it', async () => {
  const line = (id: string, expiry: string) => ({
    batchId: id,
    stockItemId: 'i',
    packLevel: 'strip',
    quantity: 5,
    baseUnitsPerPack: 1,
    baseUnitQuantity: 5,
    batchNumber: id,
    expiry,
    costPerPack: 10,
  })
  const lines = [line('x', '2027-01-31'), line('y', '2027-02-28'), line('z', '2027-03-31')]
  const approval = { approvalId: 'p', requestedBy: 'b', approvedBy: 'a', approvedAt: 1, reason: 'r', note: null }
  const correction = (expiry: string) => {
    const previous = { batchNumber: 'z', expiry: '2027-03-31' }
    return {
      type: 'batchCorrected',
      version: 2,
      payload: { stockItemId: 'i', batchId: 'z', expiry, previous, approval },
    }
  }
  const sold = { packLevel: 'strip', quantity: 7, baseUnitsPerPack: 1, baseUnitQuantity: 7, unitPrice: 1, lineTotal: 7 }
  const sale = {
    saleId: 's',
    receiptSequence: 1,
    receiptNumber: 'A-1',
    currency: 'GHS',
    total: 7,
    lines: [{ stockItemId: 'i', batchId: 'x', ...sold }],
  }
  const happenings: Happening[] = [
    {
      pc: 'a',
      at: 1,
      does: { type: 'delivery', version: 3, payload: { deliveryId: 'd', supplierInvoiceNumber: '1', lines } },
    },
    { pc: 'b', at: 20, saw: ['a'], does: correction('2027-02-01') },
    // This PC's clock is behind.
    { pc: 'c', at: 10, saw: ['a', 'b'], does: correction('2027-12-31') },
    { pc: 'a', at: 15, does: { type: 'sale', version: 6, payload: sale } },
    { pc: 'b', at: 30, does: correction('2027-02-15') },
  ]
  const listener = await openPc('d')
  await hearInEveryOrder(listener, happenings, async order => {
    const { expiry } = await listener.db
      .selectFrom('batches')
      .select('expiry')
      .where('id', '=', 'z')
      .executeTakeFirstOrThrow()
    expect(expiry, order).toBe('2027-02-15')
    const held = await listener.db.selectFrom('batch_quantities').select('quantity').orderBy('batch_id').execute()
    expect(
      held.map(({ quantity }) => quantity),
      order,
    ).toEqual([0, 3, 5])
  })
  await listener.close()
})
