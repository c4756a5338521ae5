import type { RecordSale } from '@corvessa/domain-core/testing'
import { exchange, type PharmacyPc } from './pharmacy-pc.ts'

/**
 * A pharmacy that trades, in a few lines:
 *
 *   const [pc] = await openStaffedPcs('a')
 *   const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
 *   await openTill(pc)
 *   await sell(pc, [{ ...soap, quantity: 2 }])
 */
interface Trader {
  core: Pick<PharmacyPc['core'], 'execute'>
}

export interface Goods {
  stockItemId: string
  packLevel: string
}

/** Products of the pharmacy's own that anyone may buy, at 500 a strip of ten, and a delivery of a hundred strips of each. */
export const stockShelves = async <const Names extends readonly string[]>(
  { core }: Trader,
  names: Names,
  { quantity = 100, expiry = '2028-01-31', costPerPack = 300 } = {},
): Promise<{ [Name in keyof Names]: Goods }> => {
  const goods: Goods[] = []
  for (const name of names) {
    const packLevels = [{ name: 'strip', baseUnits: 10 }]
    const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'tablet', packLevels })
    const prices = [{ packLevel: 'strip', price: 500 }]
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    goods.push({ stockItemId, packLevel: 'strip' })
  }
  if (quantity > 0) {
    const lines = goods.map(item => ({ ...item, quantity, batchNumber: 'B1', expiry, costPerPack }))
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines })
  }
  return goods as { [Name in keyof Names]: Goods }
}

export const openTill = ({ core }: Trader, openingFloat = 10_000) =>
  core.execute({ type: 'openTillSession', openingFloat })

/** Paid in cash to the pesewa, unless the sale says otherwise. */
export const sell = ({ core }: Trader, lines: RecordSale['lines'], more: Partial<RecordSale> = {}) =>
  core.execute({ type: 'recordSale', lines, payments: [{ method: 'cash' }], ...more })

/**
 * The start of a random pharmacy that trades, on PCs whose clocks are apart: an owner, some of all that its deeds sell, and
 * whom it buys from and sells to on credit.
 */
export const openForTrade = async (pcs: readonly PharmacyPc[]): Promise<void> => {
  const [first] = pcs as [PharmacyPc]
  await first.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  await stockShelves(first, ['Paracetamol', 'Amoxicillin', 'Gauze', 'Zinc'], { quantity: 3 })
  for (const name of ['Adom', 'Osu']) {
    await first.core.execute({ type: 'addCreditAccount', name, creditLimit: 1000 })
    await first.core.execute({ type: 'addSupplier', name })
  }
  await exchange(...pcs)
  for (const [at, { clock }] of pcs.entries()) clock.now += at * 7 * 60_000
}
