import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'
import { someGoods } from './trading.ts'

/** What is on the shelves is counted, looked at before it expires, and written off, while others sell from them. */
const deeds: Deed[] = [
  countSome,
  countSome,
  approveCount,
  approveCount,
  async ({ core }, chance) => {
    const { rows } = await core.query({ type: 'stockCounts' })
    if (rows.length > 0 && chance.below(3) === 0) {
      await core.execute({ type: 'discardStockCount', countId: chance.pick(rows).countId })
    }
  },
  async (pc, chance) => {
    const products = await pc.core.query({ type: 'searchProducts', text: chance.pick(['gauze', 'para', 'amox']) })
    if (products.length === 0) return
    const { productId, packLevels } = chance.pick(products)
    const prices = packLevels.slice(0, 1).map(({ name }) => ({ packLevel: name, price: 500 }))
    const batches = [
      { parts: someParts(chance) },
      { parts: someParts(chance), batchNumber: chance.pick(['b1', 'B7']), expiry: '2026-11', costPerPack: 400 },
    ]
    await pc.core.execute({ type: 'recordOpeningCount', productId, prices, batches: batches.slice(chance.below(2)) })
  },
  async (pc, chance) => {
    const batch = await someBatch(pc, chance)
    if (!batch) return
    const adjustment = { ...batch, quantity: 1 + chance.below(3) }
    const approvalId = await approvedBySomeone(pc, chance, { kind: 'stockAdjustment', ...adjustment }, 'damaged')
    await pc.core.execute({ type: 'adjustStock', ...adjustment, approvalId })
  },
  checkExpiry,
  checkExpiry,
]

export const countDeeds: Deed[] = deeds.map(byWhoeverIsThere)

/** Begins a count or goes on with it, and may finish it. */
async function countSome({ core, ...pc }: PharmacyPc, chance: Chance) {
  const going = await core.query({ type: 'stockCountInProgress' })
  const { countId } = going ?? (await core.execute({ type: 'startStockCount' }))
  for (const [at, { stockItemId }] of (await someGoods({ core, ...pc }, chance)).entries()) {
    if (at > 0 && chance.below(4) === 0) await core.execute({ type: 'uncountStockItem', countId, stockItemId })
    else await core.execute({ type: 'countStockItem', countId, stockItemId, parts: someParts(chance) })
  }
  if (chance.below(3) > 0) await core.execute({ type: 'finishStockCount', countId })
}

const finishedCounts = async ({ core }: PharmacyPc) =>
  (await core.query({ type: 'stockCounts', filter: 'finished' })).rows

/** Mostly without waiting for the other PCs, which are apart for long. */
async function approveCount(pc: PharmacyPc, chance: Chance) {
  if ((await finishedCounts(pc)).length === 0) await countSome(pc, chance)
  const finished = await finishedCounts(pc)
  if (finished.length === 0) return
  const { countId } = chance.pick(finished)
  const override = chance.below(3) > 0
  const action = { kind: 'stockCount', countId, ...(override && { override }) } as const
  const approvalId = await approvedBySomeone(pc, chance, action, 'countDifference')
  await pc.core.execute({ type: 'approveStockCount', countId, override, approvalId })
}

async function checkExpiry(pc: PharmacyPc, chance: Chance) {
  const batch = await someBatch(pc, chance)
  if (batch) await pc.core.execute({ type: 'recordExpiryCheck', batchId: batch.batchId, parts: someParts(chance) })
}

const someParts = (chance: Chance) => [{ packLevel: null, quantity: chance.below(40) }]

const someBatch = async ({ db }: PharmacyPc, chance: Chance) => {
  const batches = await db
    .selectFrom('batches')
    .select(['id as batchId', 'stock_item_id as stockItemId'])
    .orderBy('id')
    .execute()
  return batches.length === 0 ? null : chance.pick(batches)
}
