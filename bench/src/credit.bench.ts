/**
 * How long a whole sale on credit takes, to a customer of three years with 5000 movements; beside it the same sale to customers
 * with 20. Then the payment step's list of accounts, as asked at every key, with 60,000 movements in all; beside it one reading
 * of the accounts alone.
 */
import { openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { measure, median, medianTime } from './measure.ts'

const RUNS = 200
const YOUNG = 40
const OTHERS = 500

const [pc] = await openStaffedPcs('a')
const { core } = pc
const [soap] = await stockShelves(pc, ['Soap'], { quantity: 10_000 })
await openTill(pc)

/** An account with so many payments on it. */
const addAccount = async (name: string, movements: number): Promise<string> => {
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name, creditLimit: 1_000_000_000 })
  const credit = { creditAccountId, name, tin: null, creditLimit: null, balanceBefore: 0, overLimit: null }
  const paid = { method: 'credit', amount: 500, tendered: 500, change: 0, reference: null, credit } as const
  for (let written = 0; written < movements; written += 500) {
    await pc.write(async (_, add) => {
      for (let at = written; at < Math.min(written + 500, movements); at++) {
        pc.clock.now += 1000
        await add('salePayment', { paymentId: `${name} ${at}`, saleId: `${name} ${at}`, ...paid })
      }
    })
  }
  return creditAccountId
}

const young: string[] = []
for (let at = 0; at < YOUNG; at++) young.push(await addAccount(`Young ${at}`, 20))
const old = await addAccount('Old', 5000)

const times = { young: [] as number[], old: [] as number[] }
for (let run = 0; run < RUNS; run++) {
  const two = [['young', young[run % YOUNG]!] as const, ['old', old] as const]
  for (const [which, creditAccountId] of run % 2 ? two : two.reverse()) {
    pc.clock.now += 1000
    const start = performance.now()
    await sell(pc, [{ ...soap, quantity: 1 }], { payments: [{ method: 'credit', creditAccountId }] })
    times[which].push(performance.now() - start)
  }
}
measure('credit_sale', { value: median(times.old), unit: 'ms', raw: median(times.young) })

for (let at = 0; at < OTHERS; at++) await addAccount(`Customer ${at}`, 108)
const raw = await medianTime(50, () => pc.db.selectFrom('credit_accounts').selectAll().execute())
const listed = await medianTime(50, () => core.query({ type: 'creditAccounts', text: 'cus', limit: 30 }))
measure('credit_accounts_key', { value: listed, unit: 'ms', raw })
await pc.close()
