import type { WorkbookRow } from '@corvessa/domain-core'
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
  importWorkbook,
  importWorkbook,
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

/** PCs apart may be given the same workbook, and say the same of its rows or something else. */
async function importWorkbook({ core }: PharmacyPc, chance: Chance) {
  const file = chance.pick(['January', 'February'])
  const from = chance.below(WORKBOOK.length)
  const matches = await core.query({ type: 'openingImportMatches', file, rows: WORKBOOK.slice(from) })
  const rows = matches.map(({ candidates, existingLocal }, at) => {
    const candidate = chance.below(3) === 0 ? null : candidates[0]
    return {
      row: WORKBOOK[from + at]!,
      productId: candidate?.productId ?? null,
      packLevel: candidate?.packLevel ?? candidate?.packLevels[0]?.name,
      addAnother: existingLocal !== null && chance.below(2) === 0,
    }
  })
  await core.execute({ type: 'importOpeningStock', file, rows })
}

const WORKBOOK: WorkbookRow[] = [
  { row: 2, name: 'Paracetamol 500mg', pack: 'strips', quantity: 4, price: 5 },
  { row: 3, name: 'Shea soap', pack: 'box', unitsPerPack: 12, unit: 'bar', quantity: 2, price: 90, batch: 'B7' },
  { row: 4, name: 'shea soap', quantity: 5, expiry: '11/2026', cost: 4 },
  { row: 5, name: 'Amoxicilin', pack: 'box', quantity: 1, price: 'GHS 60.00' },
  { row: 6, name: 'Gauze', quantity: 3 },
]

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

/** Approves a count, mostly without waiting for the other PCs, which are apart for long. */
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
