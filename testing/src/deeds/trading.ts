import type { RecordSale } from '@corvessa/domain-core/testing'
import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { sell } from '../trading.ts'
import { byWhoeverIsThere } from './people.ts'
import { someSupplier } from './suppliers.ts'
import { openTill } from './tills.ts'

/** What comes in and what is sold, on PCs that don't see what the others take from the same shelf. */
const deeds: Deed[] = [deliver, deliver, deliver, ...Array.from({ length: 15 }, () => sellSome)]

export const tradingDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function deliver(pc: PharmacyPc, chance: Chance) {
  const came = await someGoods(pc, chance)
  if (came.length === 0) return
  const lines = came.map(goods => ({
    ...goods,
    batchNumber: chance.pick(['B1', 'B2', 'b10']),
    expiry: chance.pick(['2026-08-31', '2026-09-01', '2026-10-31', '2027-03-31']),
    costPerPack: chance.pick([0, 1, 333, 2000]),
  }))
  const { supplierId } = await someSupplier(pc, chance)
  const from = chance.pick([{}, { supplierId }, { supplierId, onCredit: true }])
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines, ...from })
}

async function sellSome(pc: PharmacyPc, chance: Chance) {
  const goods = await someGoods(pc, chance)
  if (goods.length > 0) await sellAtTill(pc, chance, goods)
}

/**
 * Sells at the till, which is opened first if it is closed. When the sale is refused since a medicine needs its patient, it is
 * sent again with one.
 */
export const sellAtTill = async (
  pc: PharmacyPc,
  chance: Chance,
  lines: RecordSale['lines'],
  more: Partial<RecordSale> = {},
): Promise<void> => {
  await openTill(pc, chance)
  await sell(pc, lines, more).catch(refusal => {
    if (refusal.code !== 'dispensingNeeded') throw refusal
    return sell(pc, lines, { ...more, dispensing: { patientName: 'Kojo Antwi', noPrescription: true } })
  })
}

export const someGoods = async ({ core }: PharmacyPc, chance: Chance) => {
  const goods = []
  for (const text of ['gauze', 'para', 'amox', 'zinc']) {
    for (const { stockItemId, prices } of await core.query({ type: 'searchStockItems', text })) {
      for (const { packLevel } of prices) goods.push({ stockItemId, packLevel, quantity: 1 + chance.below(5) })
    }
  }
  return chance.shuffled(goods).slice(0, 1 + chance.below(3))
}
