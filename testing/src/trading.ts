import type { RecordSale } from '@corvessa/domain-core/testing'
import type { Chance } from './chance.ts'
import { exchange, type PharmacyPc } from './pharmacy-pc.ts'

const DAY_MS = 86_400_000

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
  const owner = { name: 'Ama Mensah', pin: '4071', pharmacistRegistration: 'PC 1' }
  await first.core.execute({ type: 'setUpFirstOwner', ...owner })
  await stockShelves(first, ['Paracetamol', 'Amoxicillin', 'Gauze', 'Zinc'], { quantity: 3 })
  for (const name of ['Adom', 'Osu']) {
    await first.core.execute({ type: 'addCreditAccount', name, creditLimit: 1000 })
    await first.core.execute({ type: 'addSupplier', name })
  }
  await exchange(...pcs)
  for (const [at, { clock }] of pcs.entries()) clock.now += at * 7 * 60_000
}

/**
 * So many sales of one to three things over a day. In the morning comes what a month's sales take of each thing that is due,
 * so that shelves neither empty nor fill up over the years.
 */
export const tradeADay = async (
  pc: PharmacyPc,
  goods: readonly Goods[],
  sales: number,
  chance: Chance,
): Promise<void> => {
  const { core, clock } = pc
  const opening = clock.now
  const due = goods.filter(() => chance.below(30) === 0)
  if (due.length > 0) {
    const expiry = new Date(opening + 700 * DAY_MS).toISOString().slice(0, 10)
    const quantity = Math.ceil((sales * 3 * 30) / goods.length)
    const lines = due.map(({ stockItemId, packLevel }) => ({
      stockItemId,
      packLevel,
      quantity,
      batchNumber: `B${chance.below(999)}`,
      expiry,
      costPerPack: 250 + chance.below(100),
    }))
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `INV ${opening}`, lines })
  }
  for (let sale = 0; sale < sales; sale++) {
    clock.now += Math.floor((10 * 3_600_000) / sales)
    const basket = new Set(Array.from({ length: 1 + chance.below(3) }, () => chance.pick(goods)))
    await sell(
      pc,
      [...basket].map(({ stockItemId, packLevel }) => ({ stockItemId, packLevel, quantity: 1 + chance.below(2) })),
    )
  }
  clock.now = opening + DAY_MS
}
