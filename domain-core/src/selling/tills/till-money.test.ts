import { chanceOf, openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'

test.each([1, 2, 3])(
  'what is in the till, what a customer owes and what a supplier is owed add up (seed %d)',
  async seed => {
    const chance = chanceOf(seed)
    const [pc] = await openStaffedPcs('a')
    const { core } = pc
    const [soap] = await stockShelves(pc, ['Soap'])
    const account = await core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic' })
    const supplier = await core.execute({ type: 'addSupplier', name: 'Osu Wholesale' })

    const held = { cash: 0, debt: 0, owed: 0 }
    const sold: { saleId: string; packs: number; cash: number; credit: number }[] = []
    const upTo = (most: number) => 1 + chance.below(most)
    const payout = (amount: number) => pc.approve({ kind: 'cashPayout', amount }, { reason: 'supplierPayment' })

    const deeds = [
      async () => {
        const quantity = upTo(4)
        const total = quantity * 500
        const cash = chance.pick([0, upTo(total - 1), total])
        const rest = chance.pick([{ method: 'momo' }, { method: 'credit', ...account }])
        const inCash = { method: 'cash', amount: cash, tendered: cash + 50 }
        const payments = [...(cash > 0 ? [inCash] : []), ...(cash < total ? [rest] : [])]
        const { saleId } = await sell(pc, [{ ...soap, quantity }], { payments })
        const credit = rest.method === 'credit' ? total - cash : 0
        sold.push({ saleId, packs: quantity, cash, credit })
        held.cash += cash
        held.debt += credit
      },
      async () => {
        const sale = sold.splice(chance.below(sold.length), 1)[0]
        if (!sale) return
        const { saleId, cash, credit } = sale
        const approvalId = await pc.approve({ kind: 'void', saleId })
        const voided = await core.execute({ type: 'voidSale', saleId, approvalId })
        expect(voided).toMatchObject({ cashRefunded: cash, creditReversed: credit })
        held.cash -= cash
        held.debt -= credit
      },
      async () => {
        const sale = sold.splice(chance.below(sold.length), 1)[0]
        if (!sale) return
        const { saleId, packs } = sale
        const some = upTo(packs)
        let owing = sale.credit
        for (const quantity of some === packs ? [some] : [some, packs - some]) {
          const lines = [{ line: 0, quantity, restock: true }]
          const approvalId = await pc.approve({ kind: 'return', saleId, lines })
          await core.execute({ type: 'returnSale', saleId, lines, approvalId })
          // Off the account first.
          const credit = Math.min(quantity * 500, owing)
          owing -= credit
          held.debt -= credit
          held.cash -= quantity * 500 - credit
        }
      },
      async () => {
        if (held.debt <= 0) return
        const [amount, method] = [upTo(held.debt), chance.pick(['cash', 'momo'] as const)]
        held.debt -= amount
        if (method === 'cash') held.cash += amount
        const repaid = await core.execute({ type: 'recordRepayment', ...account, amount, method })
        expect(repaid.balance).toBe(held.debt)
      },
      async () => {
        const line = { ...soap, quantity: upTo(3), batchNumber: 'B2', expiry: '2028-01-31', costPerPack: 333 }
        const onCredit = chance.below(3) > 0
        await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '7', ...supplier, onCredit, lines: [line] })
        if (onCredit) held.owed += line.quantity * 333
      },
      async () => {
        if (held.owed === 0) return
        const [amount, method] = [upTo(held.owed), chance.pick(['till', 'cash', 'bank'] as const)]
        const approved = method === 'till' ? { approvalId: await payout(amount) } : {}
        held.owed -= amount
        if (method === 'till') held.cash -= amount
        const paid = await core.execute({ type: 'recordSupplierPayment', ...supplier, amount, method, ...approved })
        expect(paid.balance).toBe(held.owed)
      },
    ]

    for (let till = 0; till < 3; till++) {
      held.cash = chance.below(5000)
      await openTill(pc, held.cash)
      for (let step = 0; step < 40; step++) await chance.pick(deeds)()
      const { expectedCash } = await core.execute({ type: 'closeTillSession', countedCash: 0 })
      expect(expectedCash).toBe(held.cash)
      sold.length = 0
      await pc.signIn('owner')
    }
    await pc.close()
  },
)
