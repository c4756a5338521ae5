import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'

/** Who the pharmacy buys from, and what it owes them. */
const deeds: Deed[] = [
  async ({ core }, chance) => core.execute({ type: 'addSupplier', name: someName(chance), phone: '030 222 1111' }),
  async (pc, chance) =>
    pc.core.execute({
      type: 'changeSupplier',
      supplierId: await someSupplier(pc, chance),
      ...chance.pick([
        { name: someName(chance) },
        { phone: null },
        { phone: `020 ${chance.below(99)}`, notes: 'Late' },
      ]),
    }),
  async (pc, chance) => {
    const found = await pc.core.query({ type: 'searchProducts', text: chance.pick(['Paracetamol', 'Gauze']) })
    const lines = chance
      .shuffled(found)
      .slice(0, 3)
      .map(({ productId, packLevels }) => ({
        productId,
        packLevel: packLevels[0]?.name ?? 'box',
        quantity: 1 + chance.below(9),
      }))
    await pc.core.execute({ type: 'createPurchaseOrder', supplierId: await someSupplier(pc, chance), lines })
  },
]

export const supplierDeeds: Deed[] = deeds.map(byWhoeverIsThere)

const someName = (chance: Chance) => `${chance.pick(['Osu Wholesale', 'Élan Chemists'])} ${chance.below(5)}`

const someSupplier = async ({ core }: PharmacyPc, chance: Chance): Promise<string> => {
  const { rows } = await core.query({ type: 'suppliers' })
  return chance.pick([...rows, { supplierId: 'unheard of' }]).supplierId
}
