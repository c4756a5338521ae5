import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'

/** Who the pharmacy buys from, what it orders and gets from them on credit, and what it pays. */
const deeds: Deed[] = [
  async ({ core }, chance) => core.execute({ type: 'addSupplier', name: someName(chance), phone: '030 222 1111' }),
  async (pc, chance) =>
    pc.core.execute({
      type: 'changeSupplier',
      supplierId: (await someSupplier(pc, chance)).supplierId,
      ...chance.pick([
        { name: someName(chance) },
        { phone: null },
        { phone: `020 ${chance.below(99)}`, notes: 'Late' },
      ]),
    }),
  async (pc, chance) => {
    const found = await pc.core.query({ type: 'searchProducts', text: chance.pick(['Paracetamol', 'Gauze']) })
    const { supplierId } = await someSupplier(pc, chance)
    const lines = chance
      .shuffled(found)
      .slice(0, 3)
      .map(({ productId, packLevels }) => ({
        productId,
        packLevel: packLevels[0]?.name ?? 'box',
        quantity: 1 + chance.below(9),
      }))
    await pc.core.execute({ type: 'createPurchaseOrder', supplierId, lines })
  },
  adjust,
  adjust,
  async (pc, chance) => {
    const { rows } = await pc.core.query({ type: 'suppliers', filter: 'owing' })
    if (rows.length === 0) return
    const { supplierId, balance } = chance.pick(rows)
    const amount = chance.pick([balance, Math.ceil(balance / 3)])
    const method = chance.pick(['till', 'cash', 'momo', 'bank'] as const)
    const approvalId =
      method === 'till' ? await approvedBySomeone(pc, chance, { kind: 'cashPayout', amount }, 'supplierPayment') : ''
    await pc.core.execute({ type: 'recordSupplierPayment', supplierId, amount, method, approvalId })
  },
]

export const supplierDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function adjust(pc: PharmacyPc, chance: Chance) {
  const { supplierId } = await someSupplier(pc, chance)
  const amount = 100 * chance.pick([-1, 1, 2, 4, 6])
  const reason = chance.pick(['openingBalance', 'correction'])
  const approvalId = await approvedBySomeone(pc, chance, { kind: 'supplierAdjustment', supplierId, amount }, reason)
  await pc.core.execute({ type: 'adjustSupplierBalance', supplierId, amount, approvalId })
}

const someName = (chance: Chance) => `${chance.pick(['Osu Wholesale', 'Élan Chemists'])} ${chance.below(5)}`

export const someSupplier = async ({ core }: PharmacyPc, chance: Chance) => {
  const { rows } = await core.query({ type: 'suppliers' })
  return someOf(chance, rows, { supplierId: 'unheard of', balance: 0 })
}
