import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { someProduct } from './products.ts'
import { approvedBySomeone, openTill } from './tills.ts'
import { sellAtTill } from './trading.ts'

/** Customers buy on credit up to small limits, at several PCs at once, and pay some of it back. */
const deeds: Deed[] = [
  async ({ core }, chance) =>
    core.execute({
      type: 'addCreditAccount',
      name: `${chance.pick(['Hill Top', 'HILL TOP', 'Ɔsu'])} ${chance.below(3)}`,
      creditLimit: someLimit(chance),
    }),
  changeAccount,
  changeAccount,
  sellOnCredit,
  sellOnCredit,
  sellOnCredit,
  sellOnCredit,
  async (pc, chance) => {
    const { rows } = await pc.core.query({ type: 'creditAccounts', filter: 'owing' })
    if (rows.length === 0) return
    await openTill(pc, chance)
    const { creditAccountId, balance } = chance.pick(rows)
    const amount = chance.pick([balance, Math.ceil(balance / 3)])
    const method = chance.pick(['cash', 'momo'] as const)
    await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount, method })
  },
  async (pc, chance) => {
    const { creditAccountId } = await someAccount(pc, chance)
    const amount = 100 * chance.pick([-3, -2, -1, 1, 2, 3])
    const action = { kind: 'creditAdjustment', creditAccountId, amount } as const
    const approvalId = await approvedBySomeone(pc, chance, action, 'enteredWrongly')
    await pc.core.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
  },
]

export const creditDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function changeAccount(pc: PharmacyPc, chance: Chance) {
  const { creditAccountId } = await someAccount(pc, chance)
  const to = chance.pick([{ creditLimit: someLimit(chance) }, { name: `Adom ${chance.below(9)}` }, { tin: null }])
  await pc.core.execute({ type: 'changeCreditAccount', creditAccountId, ...to })
}

/** Sells something on credit. A sale that takes the account over its limit is approved first. */
async function sellOnCredit(pc: PharmacyPc, chance: Chance) {
  const { stockItem } = await someProduct(pc, chance)
  const { creditAccountId, creditLimit, balance } = await someAccount(pc, chance)
  if (!stockItem || stockItem.prices.length === 0) return
  const { packLevel, price: amount } = chance.pick(stockItem.prices)
  const action = { kind: 'overCreditLimit', creditAccountId, amount } as const
  const goesOver = creditLimit !== null && balance + amount > creditLimit
  const overLimitApprovalId = goesOver ? await approvedBySomeone(pc, chance, action, 'trustedAccount') : null
  const payments = [{ method: 'credit', creditAccountId, overLimitApprovalId }]
  await sellAtTill(pc, chance, [{ stockItemId: stockItem.stockItemId, packLevel, quantity: 1 }], { payments })
}

const someLimit = (chance: Chance) => chance.pick([null, 0, 500, 1000, 1500])

const someAccount = async ({ core }: PharmacyPc, chance: Chance) => {
  const { rows } = await core.query({ type: 'creditAccounts' })
  return someOf(chance, rows, { creditAccountId: 'unheard of', creditLimit: null, balance: 0 })
}
