import { allDeeds, type Deed, openForTrade, openStaffedPcs, runRandomPharmacy, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { itemsWithChanges } from '../catalogue/pack-levels/pack-level-changes.ts'

/** Compares the number on each badge with the list that it stands for, or with a new count. */
const lookAtBadges: Deed = async ({ core, db }) => {
  const { query } = core
  const listed = {
    expired: async () => (await query({ type: 'expiredBatches', limit: 1 })).total,
    expiryChecks: async () => (await query({ type: 'expiringSoon', check: 'due', limit: 1 })).total,
    unseen: async () => (await query({ type: 'exceptionSummary' })).unseen,
    pricesToReview: async () => (await query({ type: 'pricesToReview', limit: 1 })).total,
    packLevelChanges: async () =>
      (await itemsWithChanges(db, core.device.pharmacyId)).filter(({ declined }) => !declined).length,
    productMerges: async () => (await query({ type: 'productMerges', limit: 1 })).total,
  }
  for (const [of, total] of Object.entries(listed) as [keyof typeof listed, () => Promise<number>][]) {
    expect([of, await query({ type: 'waitingCount', of })]).toEqual([of, await total()])
  }
  expect(await query({ type: 'setupProgress' })).toEqual({
    ...(await query({ type: 'countProgress' })),
    unknownExpiryBatches: (await query({ type: 'unknownExpiry', limit: 1 })).total,
    pricesToReview: await listed.pricesToReview(),
  })
}

test.each([1, 2, 3])(
  'a count that is remembered is what its list holds, whatever happens between (seed %d)',
  async seed => {
    const deeds = allDeeds.flatMap(deed => [deed, lookAtBadges])
    await runRandomPharmacy({ seed, deeds, pcs: 2, steps: 400, start: openForTrade })
  },
)

test('each count follows what it counts, and the day', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, clock } = pc
  const strip = { name: 'strip', baseUnits: 10 }
  const listed = { strength: null, form: null, baseUnit: 'tablet', medicineClass: null, taxCategory: null }
  const publish = (serial: number, products: readonly { productId: string; name: string; baseUnits: number }[]) =>
    core.loadMasterCatalogue({
      version: `${serial}`,
      serial,
      products: products.map(({ baseUnits, ...product }) => ({
        ...listed,
        ...product,
        packLevels: [{ ...strip, baseUnits }],
        controlled: false,
        precursor: false,
        barcodes: [],
      })),
    })
  const zinc = { productId: 'zinc', name: 'Zinc', baseUnits: 10 }
  await publish(1, [zinc])
  const [soap] = await stockShelves(pc, ['Soap'], { quantity: 0 })
  let batchId = ''
  const deliver = async (expiry: string) => {
    const lines = [{ ...soap, quantity: 1, batchNumber: expiry, expiry, costPerPack: 0 }]
    batchId = (await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })).batchIds[0]!
  }
  const correct = async (expiry: string) => {
    const correction = { batchId, batchNumber: 'B', expiry }
    const approvalId = await pc.approve({ kind: 'batchCorrection', ...correction })
    await core.execute({ type: 'correctBatch', ...correction, approvalId })
  }
  const changes = async () => (await core.query({ type: 'packLevelChanges' })).rows[0]!
  const merges = async () => (await core.query({ type: 'productMerges' })).rows[0]!

  const steps: [of: Parameters<typeof count>[0], now: number, change: () => Promise<unknown>][] = [
    ['expired', 0, async () => {}],
    ['expired', 1, () => deliver('2026-08-31')],
    ['expiryChecks', 1, () => deliver('2026-09-01')],
    [
      'expiryChecks',
      0,
      () => core.execute({ type: 'recordExpiryCheck', batchId, parts: [{ packLevel: 'strip', quantity: 1 }] }),
    ],
    ['expiryChecks', 1, () => correct('2026-09-02')],
    ['expired', 2, () => correct('2026-08-30')],
    ['unseen', 6, async () => {}],
    [
      'unseen',
      5,
      async () => {
        const [first] = (await core.query({ type: 'exceptions' })).rows
        await core.execute({ type: 'markExceptionSeen', entryId: first!.entryId })
      },
    ],
    ['pricesToReview', 0, async () => {}],
    [
      'pricesToReview',
      1,
      () =>
        core.execute({
          type: 'addStockItem',
          productId: 'zinc',
          prices: [{ packLevel: 'strip', price: 5 }],
          atSale: true,
        }),
    ],
    [
      'pricesToReview',
      0,
      async () =>
        core.execute({ type: 'markPricesReviewed', seen: (await core.query({ type: 'pricesToReview' })).rows }),
    ],
    ['packLevelChanges', 0, async () => {}],
    ['packLevelChanges', 1, () => publish(2, [{ ...zinc, baseUnits: 20 }])],
    [
      'packLevelChanges',
      0,
      async () =>
        core.execute({
          type: 'declinePackLevels',
          stockItemId: (await changes()).stockItemId,
          levels: (await changes()).proposed,
        }),
    ],
    ['productMerges', 0, async () => {}],
    ['productMerges', 1, () => publish(3, [zinc, { productId: 'soap', name: 'Soap', baseUnits: 10 }])],
    [
      'productMerges',
      0,
      async () =>
        core.execute({
          type: 'declineProductMerge',
          stockItemId: soap.stockItemId,
          productId: (await merges()).product.productId,
        }),
    ],
    ['expired', 2, async () => {}],
    [
      'expired',
      3,
      async () => {
        await deliver('2026-09-01')
        clock.now += 86_400_000
      },
    ],
  ]
  const count = (of: 'expired' | 'expiryChecks' | 'unseen' | 'pricesToReview' | 'packLevelChanges' | 'productMerges') =>
    core.query({ type: 'waitingCount', of })
  for (const [of, now, change] of steps) {
    await change()
    expect([of, await count(of)]).toEqual([of, now])
  }
  await pc.close()
})
