import type { Core } from '@corvessa/domain-core'
import type { ProtectedAction } from '@corvessa/domain-core/rules'
import { type Goods, sell, stockShelves } from '@corvessa/testing'

interface Counter {
  core: Pick<Core, 'execute' | 'query'>
}

const approved = async ({ core }: Counter, action: ProtectedAction, reason = 'notNeeded'): Promise<string> => {
  const owner = await core.query({ type: 'session' })
  const approverId = owner?.staffMemberId ?? ''
  const answer = await core.execute({ type: 'approveProtectedAction', action, approverId, pin: '4071', reason })
  if (answer.outcome !== 'approved') throw new Error(answer.outcome)
  return answer.approvalId
}

const returnSome = async (pc: Counter, saleId: string, quantities: number[], restock = true): Promise<void> => {
  const lines = quantities.map((quantity, line) => ({ line, quantity, restock }))
  const approvalId = await approved(pc, { kind: 'return', saleId, lines })
  await pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
}

/**
 * An open till with every kind of sale and return behind it: 42 sales. The last is partly on credit, and of that half has
 * been repaid.
 */
export const tradeWithReturns = async (pc: Counter): Promise<{ goods: readonly Goods[]; creditAccountId: string }> => {
  const { core } = pc
  const goods = await stockShelves(pc, [
    'Paracetamol 500mg',
    'Artemether + Lumefantrine 20/120mg',
    'Vitamin C effervescent 1000mg',
    'Oral rehydration salts 20.5g',
  ])
  const sales: string[] = []
  for (let sale = 0; sale < 39; sale++) {
    const lines = goods
      .slice(sale % 3, (sale % 3) + 1 + (sale % 2))
      .map(item => ({ ...item, quantity: 1 + (sale % 4) }))
    const { saleId } = await sell(pc, lines, sale % 5 === 3 ? { payments: [{ method: 'momo' }] } : {})
    sales.push(saleId)
  }
  const [returned = '', partReturned = '', voided = ''] = sales.slice(-3)
  await returnSome(pc, returned, [1])
  await returnSome(pc, partReturned, [1], false)
  await core.execute({
    type: 'voidSale',
    saleId: voided,
    approvalId: await approved(pc, { kind: 'void', saleId: voided }, 'wrongItem'),
  })
  for (const receiptNumber of ['QX-000031', 'QX-000032']) {
    const lines = [{ ...goods[1], quantity: 2, unitPrice: 450, restock: false }]
    const approvalId = await approved(pc, { kind: 'unseenReturn', receiptNumber, lines })
    await core.execute({ type: 'returnUnseenSale', receiptNumber, lines, approvalId })
  }

  await sell(pc, [
    { ...goods[0], quantity: 5 },
    { ...goods[2], quantity: 1 },
  ])
  const name = 'Abokobi Presbyterian Women’s Fellowship Clinic'
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name })
  const onCredit = { method: 'credit', creditAccountId } as const
  await sell(pc, [{ ...goods[0], quantity: 4 }], { payments: [onCredit] })
  await sell(
    pc,
    goods.slice(0, 3).map(item => ({ ...item, quantity: 4 })),
    {
      payments: [
        { method: 'cash', amount: 4000 },
        { ...onCredit, amount: 2000 },
      ],
    },
  )
  await core.execute({ type: 'recordRepayment', creditAccountId, amount: 3000, method: 'cash' })
  return { goods, creditAccountId }
}
