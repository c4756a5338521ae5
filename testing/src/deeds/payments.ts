import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { passRefusal } from '../random-pharmacy.ts'
import { openTill, sell } from '../trading.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'
import { someGoods } from './trading.ts'

/** MoMo is paid without its reference, which is then added at several PCs; prices are changed, and the taxes' registration. */
const deeds: Deed[] = [
  async (pc, chance) => {
    await openTill(pc).catch(passRefusal)
    const payments = [{ method: 'momo', reference: chance.pick([null, 'MP 1']) }]
    await sell(pc, await someGoods(pc, chance), { payments, buyer: chance.pick([null, { name: 'Ridge School' }]) })
  },
  addReference,
  addReference,
  async (pc, chance) => {
    await openTill(pc).catch(passRefusal)
    const [line] = await someGoods(pc, chance)
    if (!line) return
    const { stockItemId, packLevel } = line
    const unitPrice = 50 * chance.below(9)
    const action = { kind: 'priceChange', stockItemId, packLevel, unitPrice } as const
    const approvalId = await approvedBySomeone(pc, chance, action, 'damagedPack')
    await sell(pc, [{ ...line, priceChange: { unitPrice, approvalId } }])
  },
  async ({ core }, chance) =>
    core.execute({
      type: 'setTaxRegistration',
      vatRegistered: chance.below(3) > 0,
      from: chance.pick(['2026-01-01', '2026-09-01', '2026-09-02']),
      tin: chance.pick(['C1', 'C2']),
    }),
]

export const paymentDeeds: Deed[] = deeds.map(byWhoeverIsThere)

/** Any payment heard of: what another PC has added since is not known here. */
async function addReference({ core, db }: PharmacyPc, chance: Chance) {
  const payments = await db.selectFrom('sale_payments').select('id').orderBy('id').execute()
  if (payments.length === 0) return
  const { id: paymentId } = chance.pick(payments)
  await core.execute({ type: 'addMomoReference', paymentId, reference: `MP ${chance.below(99)}` })
}
