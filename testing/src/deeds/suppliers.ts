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
]

export const supplierDeeds: Deed[] = deeds.map(byWhoeverIsThere)

const someName = (chance: Chance) => `${chance.pick(['Osu Wholesale', 'Élan Chemists'])} ${chance.below(5)}`

const someSupplier = async ({ core }: PharmacyPc, chance: Chance): Promise<string> => {
  const { rows } = await core.query({ type: 'suppliers' })
  return chance.pick([...rows, { supplierId: 'unheard of' }]).supplierId
}
