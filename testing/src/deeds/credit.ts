import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { someProduct } from './products.ts'
import { approvedBySomeone } from './tills.ts'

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
    const { creditAccountId } = await someAccount(pc, chance)
    const method = chance.pick(['cash', 'momo'] as const)
    await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount: 100 * (1 + chance.below(6)), method })
  },
  async (pc, chance) => {
    const { creditAccountId } = await someAccount(pc, chance)
    const amount = 100 * (chance.below(9) - 5)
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

/** Somebody is asked to approve it where it takes the account over its limit. */
async function sellOnCredit(pc: PharmacyPc, chance: Chance) {
  const { core } = pc
  const { stockItem } = await someProduct(pc, chance)
  const { creditAccountId, creditLimit, balance } = await someAccount(pc, chance)
  if (!stockItem || stockItem.prices.length === 0) return
  const { packLevel, price: amount } = chance.pick(stockItem.prices)
  if (!(await core.query({ type: 'tillSession' }))) await core.execute({ type: 'openTillSession', openingFloat: 0 })
  const action = { kind: 'overCreditLimit', creditAccountId, amount } as const
  const goesOver = creditLimit !== null && balance + amount > creditLimit
  const overLimitApprovalId = goesOver ? await approvedBySomeone(pc, chance, action, 'trustedAccount') : null
  await core.execute({
    type: 'recordSale',
    lines: [{ stockItemId: stockItem.stockItemId, packLevel, quantity: 1 }],
    payments: [{ method: 'credit', creditAccountId, overLimitApprovalId }],
  })
}

const someLimit = (chance: Chance) => chance.pick([null, 0, 500, 1000, 1500])

const someAccount = async ({ core }: PharmacyPc, chance: Chance) => {
  const { rows } = await core.query({ type: 'creditAccounts' })
  return chance.pick([...rows, { creditAccountId: 'unheard of', creditLimit: null, balance: 0 }])
}
