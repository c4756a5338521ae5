/**
 * How long it takes to look up a sale, a return or the taxes: with 1500 sales, as a log of 5000 entries holds, and with 150,000
 * of three years, as one of 500,000 does. Beside each answer stands the bare read of a page.
 */
import { openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { sql } from 'kysely'
import { measure, medianTime } from './measure.ts'

const DAYS = 3 * 365
const DAY_MS = 86_400_000

const [pc] = await openStaffedPcs('a')
const { core, db, clock } = pc
const names = Array.from(
  { length: 500 },
  (_, at) => `${at === 9 ? 'Gauze' : at % 5 === 0 ? 'Paracetamol' : 'Syrup'} ${at}`,
)
const goods = await stockShelves(pc, names, { quantity: 10_000 })
await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2020-01-01', tin: 'C1' })
await openTill(pc)
const start = clock.now

/** Some true sales, of which one in ten comes back; the rest are copies of them, on other days and of other goods. */
const made: string[] = []
for (let at = 0; at < 10; at++) {
  const [first, second] = [goods[at]!, goods[at + 10]!]
  const lines = [first, second].map(item => ({ ...item, quantity: 2 }))
  made.push((await sell(pc, lines)).saleId)
}
const returned = { saleId: made[0]!, lines: [{ line: 0, quantity: 1, restock: true }] }
await core.execute({ type: 'returnSale', ...returned, approvalId: await pc.approve({ kind: 'return', ...returned }) })

/** The columns that differ in a copy: the ids of sales and returns, and their times and numbers. */
const OWN: Record<string, string> = {
  id: `id || ' ' || copy.n`,
  entry_id: `entry_id || ' ' || copy.n`,
  sale_id: `sale_id || ' ' || copy.n`,
  return_id: `return_id || ' ' || copy.n`,
  completed_at: `completed_at + copy.n * 1000 * ${(DAYS * DAY_MS) / 15_000 / 1000}`,
  returned_at: `returned_at + copy.n * 1000 * ${(DAYS * DAY_MS) / 15_000 / 1000}`,
  receipt_sequence: `receipt_sequence + 10 * copy.n`,
  receipt_number: `'AX-' || substr('000000' || (cast(substr(receipt_number, 4) as integer) + 10 * copy.n), -6)`,
  return_number: `'AX-R' || substr('000000' || (copy.n + 1), -6)`,
}
const TABLES = [
  'sales',
  'fact_sale_lines',
  'stock_movements',
  'sale_payments',
  'sale_taxes',
  'sale_tax_levies',
] as const
const RETURN_TABLES = ['sale_returns', 'sale_return_lines', 'return_taxes', 'return_tax_levies'] as const

const copyUpTo = async (from: number, to: number) => {
  for (const table of [...TABLES, ...RETURN_TABLES]) {
    const { rows } = await sql<{ name: string }>`select name from pragma_table_info(${table})`.execute(db)
    const columns = rows.map(({ name }) => name)
    const values = columns.map(name => OWN[name] ?? `"${name}"`)
    // Of the stock movements only those of sales: no delivery came twice.
    const ids = columns.includes('id') ? 'id' : table === 'stock_movements' ? 'sale_id' : columns[0]!
    await sql
      .raw(
        `with recursive copy (n) as (select ${from} union all select n + 1 from copy where n + 1 < ${to})
        insert into "${table}" (${columns.map(name => `"${name}"`)})
        select ${values} from copy cross join (select * from "${table}" where "${ids}" not like '% %')`,
      )
      .execute(db)
  }
}

const day = (at: number) => new Date(start + at * DAY_MS).toISOString().slice(0, 10)

let copied = 1
for (const [size, sales] of [
  ['5k', 1500],
  ['500k', 150_000],
] as const) {
  await copyUpTo(copied, sales / 10)
  copied = sales / 10
  const raw = await medianTime(50, () => db.selectFrom('sales').selectAll().orderBy('id').limit(50).execute())
  const ask = async (name: string, question: object, runs = 20) => {
    const value = await medianTime(runs, () => core.query(question as never))
    measure(`${name}-${size}`, { value, unit: 'ms', raw })
  }
  for (const [what, text] of [
    ['all', ''],
    ['number', '000123'],
    ['a-tenth', 'gauze'],
    ['a-fifth', 'paracetamol'],
    ['two-letters', 'sy'],
  ]) {
    await ask(`sales-${what}`, { type: 'pharmacySales', text })
    await ask(`returns-${what}`, { type: 'returns', text })
  }
  for (const filter of ['cash', 'returned', 'voided']) await ask(`sales-${filter}`, { type: 'pharmacySales', filter })
  const first = day(size === '5k' ? 0 : 400)
  await ask('tax-days-month', { type: 'taxDays', from: first, to: day(size === '5k' ? 30 : 430) })
  await ask('tax-days-100', { type: 'taxDays', from: first, to: day(800), limit: 100 })
  await ask('tax-documents', { type: 'taxDocuments', kind: 'sale', from: first, to: day(800) })
}
await pc.close()
