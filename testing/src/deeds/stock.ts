import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'

/**
 * Stock comes in and is sold, by little and little, so that PCs apart sell the same strips twice; and what was typed off
 * the packs is put right.
 */
const deeds: Deed[] = [
  deliver,
  deliver,
  sell,
  sell,
  sell,
  sell,
  async (pc, chance) => {
    const batches = await pc.db.selectFrom('batches').select(['id', 'batch_number']).orderBy('id').execute()
    if (batches.length === 0) return
    const { id: batchId, batch_number } = chance.pick(batches)
    const batchNumber = chance.below(3) === 0 ? `N${chance.below(50)}` : batch_number
    const correction = { batchId, batchNumber, expiry: someExpiry(chance) }
    const approvalId = await approvedBySomeone(pc, chance, { kind: 'batchCorrection', ...correction }, 'misreadPack')
    await pc.core.execute({ type: 'correctBatch', ...correction, approvalId })
  },
  async (pc, chance) => {
    const [goods] = await someGoods(pc, chance)
    if (!goods) return
    const reorderLevel = chance.pick([null, 10, 50])
    await pc.core.execute({ type: 'setReorderLevel', stockItemId: goods.stockItemId, reorderLevel })
  },
]

export const stockDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function deliver(pc: PharmacyPc, chance: Chance) {
  const { rows: suppliers } = await pc.core.query({ type: 'suppliers' })
  const supplierId = chance.pick([null, ...suppliers.map(supplier => supplier.supplierId)])
  const lines = (await someGoods(pc, chance)).map(goods => ({
    ...goods,
    batchNumber: `B${chance.below(20)}`,
    expiry: someExpiry(chance),
    costPerPack: 100 * chance.below(5),
  }))
  const onCredit = supplierId !== null && chance.below(2) === 0
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV', supplierId, onCredit, lines })
}

async function sell(pc: PharmacyPc, chance: Chance) {
  if (!(await pc.core.query({ type: 'tillSession' })))
    await pc.core.execute({ type: 'openTillSession', openingFloat: 0 })
  const lines = await someGoods(pc, chance)
  await pc.core.execute({ type: 'recordSale', lines, payments: [{ method: 'cash' }] })
}

/** Two lines of what is stocked here, or none where nothing is. */
const someGoods = async ({ core, db }: PharmacyPc, chance: Chance) => {
  const { pharmacyId } = core.device
  const items = await db
    .selectFrom('stock_items')
    .selectAll()
    .where('pharmacy_id', '=', pharmacyId)
    .orderBy('id')
    .execute()
  const priced = items.flatMap(({ id: stockItemId, prices }) =>
    (JSON.parse(prices) as { packLevel: string }[]).map(({ packLevel }) => ({ stockItemId, packLevel })),
  )
  return priced.length === 0 ? [] : [1, 2].map(() => ({ ...chance.pick(priced), quantity: 1 + chance.below(3) }))
}

/** Some of them past. */
const someExpiry = (chance: Chance) => `2026-${chance.pick(['08', '09', '11', '12'])}-30`
