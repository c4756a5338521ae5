/*
 * Tests what the owner's reads say about debts: how old they are, what repayments leave of them,
 * and how the list is sorted, filtered, searched and paged. A fresh PC is opened before a test and
 * closed after it. The helper writes accounts and movements straight into the tables instead of
 * through commands, so a debt can be given the age a case needs.
 */
import { openPc, type PharmacyPc } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test } from 'vitest'

const DAY_MS = 86_400_000
let pc: PharmacyPc

beforeEach(async () => {
  pc = await openPc()
})
afterEach(() => pc.close())

/** Adds an account and its movements, each so many days before now, in any order. */
const moved = async (
  name: string,
  movements: [daysAgo: number, amount: number][],
  creditLimit: number | null = null,
) => {
  const { db, clock, core } = pc
  const { businessId, pharmacyId } = core.device
  const account = {
    business_id: businessId,
    home_pharmacy_id: pharmacyId,
    phone: null,
    tin: null,
    credit_limit: creditLimit,
  }
  await db
    .insertInto('credit_accounts')
    .values({ ...account, id: name, name, sort_name: name.toLowerCase(), search: ` ${name.toLowerCase()}` })
    .execute()
  // The place in the list keeps the ids within one account apart. The position grows as the days
  // shrink: 40 days ago gives 8.6 and 1 day ago 8.99, so a later movement also sorts later as
  // text.
  for (const [place, [daysAgo, amount]] of movements.entries()) {
    await db
      .insertInto('credit_movements')
      .values({
        id: `${name}-${place}`,
        credit_account_id: name,
        kind: amount > 0 ? 'sale' : 'repayment',
        amount,
        at: clock.now - daysAgo * DAY_MS,
        position: `${9 - daysAgo / 100}`,
        sale_id: null,
        receipt_number: null,
        method: null,
        reference: null,
        till_session_id: null,
        staff_member_id: null,
        approval: null,
      })
      .execute()
  }
}

// In the first case 1200 clears the 1000 of 20 days ago and 200 of the 500, which leaves 300 aged
// 10 days. The last case tries both sides of 31 and 61 days, and a sale dated three days ahead,
// which counts among the youngest: 10,000 + 1.
test.each<[string, [daysAgo: number, amount: number][], oldest: number | null, ageing: number[]]>([
  [
    'pays the oldest debt first',
    [
      [10, 500],
      [20, 1000],
      [1, -1200],
    ],
    10,
    [300, 0, 0],
  ],
  [
    'leaves the rest of a debt its own date',
    [
      [40, 1000],
      [10, 500],
      [1, -400],
    ],
    40,
    [500, 600, 0],
  ],
  [
    'may be more than was owed',
    [
      [40, 1000],
      [1, -1500],
    ],
    null,
    [0, 0, 0],
  ],
  [
    'leaves days to tell the ages',
    [
      [30.9, 1],
      [31, 10],
      [60.9, 100],
      [61, 1000],
      [-3, 10_000],
    ],
    61,
    [10_001, 110, 1000],
  ],
])('what is paid back %s', async (_, movements, oldest, [upTo30, from31To60, over60]) => {
  await moved('Adom', movements)
  const { ownerReads } = pc.core
  expect(await ownerReads.creditOwedAccount('Adom')).toMatchObject({ oldestDays: oldest })
  expect((await ownerReads.creditOwedSummary()).ageing).toEqual({ upTo30, from31To60, over60 })
})

test('those who owe are listed by how long, how much or by name, and found by the words of it', async () => {
  await moved('Hill Top', [[40, 900]], 500)
  await moved('Adom', [[20, 1000]], 1000)
  await moved('Osu', [[5, 700]])
  await moved('Paid up', [
    [50, 700],
    [1, -700],
  ])
  const names = async (question: Parameters<PharmacyPc['core']['ownerReads']['creditOwed']>[0]) =>
    (await pc.core.ownerReads.creditOwed(question)).rows.map(({ name }) => name)
  // Paid up has a balance of 0 and is left out.
  expect(await names({})).toEqual(['Hill Top', 'Adom', 'Osu'])
  expect(await names({ sort: 'balance', limit: 2 })).toEqual(['Adom', 'Hill Top'])
  // The page starts after one row, which by name is Adom.
  expect(await names({ sort: 'name', after: '1' })).toEqual(['Hill Top', 'Osu'])
  expect(await names({ filter: 'quiet' })).toEqual(['Hill Top'])
  // Adom owes exactly the limit of 1000, which is not over it, and Osu has no limit.
  expect(await names({ filter: 'overLimit' })).toEqual(['Hill Top'])
  expect(await names({ text: 'TO' })).toEqual(['Hill Top'])
  await expect(names({ filter: 'all' as never })).rejects.toThrow('No such filter of accounts.')
  await expect(pc.core.ownerReads.creditOwedAccount('Nobody')).rejects.toMatchObject({ code: 'unknownCreditAccount' })
})
