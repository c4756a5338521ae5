import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { passRefusal } from '../random-pharmacy.ts'
import { openTill, sell } from '../trading.ts'
import { byWhoeverIsThere } from './people.ts'
import { someSupplier } from './suppliers.ts'

/** What comes in and what is sold, on PCs that don't see what the others take from the same shelf. */
const deeds: Deed[] = [deliver, deliver, sellSome, sellSome, sellSome, sellSome]

export const tradingDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function deliver(pc: PharmacyPc, chance: Chance) {
  const lines = (await someGoods(pc, chance)).map(goods => ({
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
  await openTill(pc).catch(passRefusal)
  const dispensing = { patientName: 'Kojo Antwi', noPrescription: true }
  await sell(pc, await someGoods(pc, chance), chance.below(3) > 0 ? { dispensing } : {})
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
