import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone } from './tills.ts'
import { sellAtTill, someGoods } from './trading.ts'

/** MoMo is paid without its reference, which is then added at several PCs; prices are changed, and the taxes' registration. */
const deeds: Deed[] = [
  async (pc, chance) => {
    const goods = await someGoods(pc, chance)
    const payments = [{ method: 'momo', reference: chance.pick([null, 'MP 1']) }]
    const buyer = chance.pick([null, { name: 'Ridge School' }])
    if (goods.length > 0) await sellAtTill(pc, chance, goods, { payments, buyer })
  },
  addReference,
  addReference,
  async (pc, chance) => {
    const [line] = await someGoods(pc, chance)
    if (!line) return
    const { stockItemId, packLevel } = line
    const unitPrice = 50 * chance.below(9)
    const action = { kind: 'priceChange', stockItemId, packLevel, unitPrice } as const
    const approvalId = await approvedBySomeone(pc, chance, action, 'damagedPack')
    await sellAtTill(pc, chance, [{ ...line, priceChange: { unitPrice, approvalId } }])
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

/** Adds the reference to any MoMo payment that has none here. Another PC may have added one since. */
async function addReference({ core, db }: PharmacyPc, chance: Chance) {
  const payments = await db
    .selectFrom('sale_payments')
    .select('id')
    .where('method', '=', 'momo')
    .where('reference', 'is', null)
    .orderBy('id')
    .execute()
  if (payments.length === 0) return
  const { id: paymentId } = chance.pick(payments)
  await core.execute({ type: 'addMomoReference', paymentId, reference: `MP ${chance.below(99)}` })
}
