import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { passRefusal } from '../random-pharmacy.ts'
import { byWhoeverIsThere } from './people.ts'
import { approvedBySomeone, openTill } from './tills.ts'
import { someGoods } from './trading.ts'

/** Goods come back, also to PCs that have not heard of their sale, or not of what came back elsewhere. */
const deeds: Deed[] = [returnSome, returnSome, returnSome, returnUnseen, returnUnseen]

export const returnDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function returnSome(pc: PharmacyPc, chance: Chance) {
  const { rows: sales } = await pc.core.query({ type: 'pharmacySales' })
  const standing = sales.filter(({ voided, fullyReturned }) => !voided && !fullyReturned)
  if (standing.length === 0) return
  await openTill(pc, chance)
  const { saleId, lineNames, credit } = chance.pick(standing)
  const lines = [{ line: chance.below(lineNames.length), quantity: 1 + chance.below(2), restock: chance.below(3) > 0 }]
  const action = { saleId, lines }
  const approvalId = await approvedBySomeone(pc, chance, { kind: 'return', ...action }, 'notNeeded')
  const inCash = { kind: 'repaidCreditInCash', ...action, amount: 100 } as const
  const paidOut = credit > 0 && (await approvedBySomeone(pc, chance, inCash, 'customerAskedForCash').catch(passRefusal))
  const repaidInCash = paidOut ? { amount: inCash.amount, approvalId: paidOut } : null
  await pc.core.execute({ type: 'returnSale', ...action, approvalId, repaidInCash })
}

/** Takes goods back by another PC's receipt, whose sales are numbered from 1. */
async function returnUnseen(pc: PharmacyPc, chance: Chance) {
  const goods = await someGoods(pc, chance)
  if (goods.length === 0) return
  await openTill(pc, chance)
  const receiptNumber = `${chance.pick([...'ABC'])}X-00000${1 + chance.below(6)}`
  const lines = goods.map(one => ({
    ...one,
    unitPrice: chance.pick([500, 700]),
    restock: chance.below(3) > 0,
  }))
  const action = { kind: 'unseenReturn', receiptNumber, lines } as const
  const approvalId = await approvedBySomeone(pc, chance, action, 'damagedOrExpired')
  await pc.core.execute({ type: 'returnUnseenSale', receiptNumber, lines, approvalId })
}
