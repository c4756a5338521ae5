import type { ProtectedAction } from '@corvessa/domain-core'
import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere, OWN_PIN, someone } from './people.ts'

/** Tills are opened, handed over and counted, those of retired PCs too, and money is taken out of them. */
const deeds: Deed[] = [
  openTill,
  openTill,
  async (pc, chance) => {
    await openTill(pc, chance)
    await pc.core.execute({ type: 'closeTillSession', ...someCount(chance) })
  },
  async ({ core }, chance) => {
    const retired = await core.retiredDevices()
    if (retired.length === 0) return
    const { deviceId: retiredDeviceId } = chance.pick(retired)
    await core.execute({ type: 'closeTillSession', countedCash: 100 * chance.below(50), retiredDeviceId })
  },
  payOut,
  payOut,
  voidSale,
  voidSale,
  voidApart,
]

export const tillDeeds: Deed[] = deeds.map(byWhoeverIsThere)

/** Opens the till, unless it is open. */
export async function openTill({ core }: PharmacyPc, chance: Chance) {
  if (await core.query({ type: 'tillSession' })) return
  await core.execute({ type: 'openTillSession', openingFloat: 100 * chance.below(50) })
}

async function payOut(pc: PharmacyPc, chance: Chance) {
  await openTill(pc, chance)
  const action = { kind: 'cashPayout', amount: 100 * (1 + chance.below(9)) } as const
  const approvalId = await approvedBySomeone(pc, chance, action, chance.pick(['transport', 'utilities']))
  await pc.core.execute({ type: 'recordCashPayout', amount: action.amount, approvalId })
}

async function voidSale(pc: PharmacyPc, chance: Chance) {
  const { rows } = await pc.core.query({ type: 'tillSales' })
  const standing = rows.filter(({ voided }) => !voided)
  if (standing.length === 0) return
  const { saleId } = chance.pick(standing)
  const approvalId = await approvedBySomeone(pc, chance, { kind: 'void', saleId }, 'wrongItem')
  await pc.core.execute({ type: 'voidSale', saleId, approvalId })
}

/**
 * Voids any sale that this PC knows, even one that was voided before. A PC does so whose data was put back to an older copy.
 */
async function voidApart(pc: PharmacyPc, chance: Chance) {
  const sales = await pc.db.selectFrom('sales').selectAll().orderBy('id').execute()
  if (sales.length === 0) return
  const { id: saleId, receipt_number: receiptNumber, total, lines } = chance.pick(sales)
  const accounts = await pc.db.selectFrom('credit_accounts').select('id').orderBy('id').execute()
  const creditAccountId = chance.pick([null, ...accounts.map(({ id }) => id)])
  const asked = { approvalId: '', requestedBy: await someone(pc, chance), approvedBy: 'owner', approvedAt: 0 }
  await pc.write((_, add) =>
    add('saleVoided', {
      voidId: chance.id(),
      saleId,
      tillSessionId: 'till',
      receiptNumber,
      total,
      stock: JSON.parse(lines),
      payments: [{ paymentId: 'paid', method: 'credit', amount: total, creditAccountId }],
      approval: { ...asked, reason: 'wrongItem', note: null },
    }),
  )
}

/** Has somebody approve an action, mostly an owner. Anybody else may have no right to approve it, or still a one-time PIN. */
export const approvedBySomeone = async (
  pc: PharmacyPc,
  chance: Chance,
  action: ProtectedAction,
  reason: string,
): Promise<string> => {
  const owners = (await pc.core.query({ type: 'staff' })).filter(({ owner, mustChangePin }) => owner && !mustChangePin)
  const approverId =
    owners.length > 0 && chance.below(6) > 0 ? chance.pick(owners).staffMemberId : await someone(pc, chance)
  const approver = { approverId, pin: OWN_PIN }
  const answer = await pc.core.execute({ type: 'approveProtectedAction', action, ...approver, reason })
  return answer.outcome === 'approved' ? answer.approvalId : 'none'
}

const someCount = (chance: Chance) => {
  const [note, count, coins] = [chance.pick([100, 2000]), chance.below(9), chance.below(90)]
  const countedCash = note * count + coins
  return chance.below(2) ? { countedCash } : { countedCash, count: { notes: [{ note, count }], coins } }
}
