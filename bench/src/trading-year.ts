/**
 * A year of a busy pharmacy: 250,000 sales with 700,000 lines, of 10,000 things. Two weeks of it are truly traded; what
 * lists and reports read of them is copied for all the others, under other ids, times and places in the order.
 */
import { copyLog, copyWhenQuiet } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { type Chance, chanceOf, makeCatalogue, openTill, type StaffedPc, sell, staffPcs } from '@corvessa/testing'
import { sql } from 'kysely'
import { openPcOnDisk } from './shop.ts'

const DAY_MS = 86_400_000
const DAYS = 14
const COPIES = 26
const SALES_A_DAY = 690
const ITEMS = 10_000

export const tradeAYear = async (file: string): Promise<{ pc: StaffedPc; goods: readonly Stocked[] }> => {
  const { pc: unstaffed, asOne, database } = await openPcOnDisk(file)
  copyWhenQuiet(database)
  const [pc] = await staffPcs(unstaffed)
  const { core, clock } = pc
  const chance = chanceOf(34)
  const goods = await stock(pc, chance)
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C0001' })
  await openTill(pc)
  const deliver = (delivered: readonly Stocked[], quantity: number) =>
    core.execute({
      type: 'recordDelivery',
      supplierInvoiceNumber: `INV ${clock.now}`,
      lines: delivered.map(({ stockItemId, packLevel }) => {
        const expiry = new Date(clock.now + (300 + chance.below(900)) * DAY_MS).toISOString().slice(0, 10)
        return { stockItemId, packLevel, quantity, batchNumber: 'B1', expiry, costPerPack: 250 + chance.below(100) }
      }),
    })
  await asOne(async () => {
    for (let at = 0; at < ITEMS; at += 100) await deliver(goods.slice(at, at + 100), 1 + chance.below(30))
  })

  clock.now += DAY_MS
  const start = clock.now
  for (let day = 0; day < DAYS; day++) {
    await asOne(async () => {
      await deliver(
        goods.filter(() => chance.below(40) === 0),
        50,
      )
      for (let sale = 0; sale < SALES_A_DAY; sale++) {
        clock.now = start + day * DAY_MS + Math.floor((sale * 10 * 3_600_000) / SALES_A_DAY)
        const basket = new Set(
          Array.from({ length: 1 + chance.below(5) }, () => goods[Math.floor(ITEMS * chance.next() ** 3)]!),
        )
        const lines = [...basket].map(({ stockItemId, packLevel }) => ({ stockItemId, packLevel, quantity: 1 }))
        const { saleId } = await sell(pc, lines)
        if (sale % 100 !== 0) continue
        const back = [{ line: 0, quantity: 1, restock: true }]
        const approvalId = await pc.approve({ kind: 'return', saleId, lines: back })
        await core.execute({ type: 'returnSale', saleId, lines: back, approvalId })
      }
    })
  }
  clock.now = start + DAYS * DAY_MS
  await asOne(() => copyUpTo(pc, start))
  clock.now += (COPIES - 1) * DAYS * DAY_MS
  copyLog(database)
  return { pc, goods }
}

interface Stocked {
  stockItemId: string
  packLevel: string
}

const stock = async ({ core }: StaffedPc, chance: Chance): Promise<Stocked[]> => {
  const copy = makeCatalogue(ITEMS, chance)
  const products = copy.products.map((product, at) => ({
    ...product,
    medicineClass: 'C',
    taxCategory: at % 5 === 0 ? 'standard' : 'exemptPharmaceutical',
  }))
  await core.loadMasterCatalogue({ ...copy, products })
  const goods: Stocked[] = []
  await writeEntriesOf(core)(async (_, add) => {
    for (const { productId, packLevels } of products) {
      const stockItemId = chance.id()
      const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 500, baseUnits }))
      await add('stockItemAdded', { stockItemId, productId, prices, by: 'ama', levels: [...packLevels] })
      goods.push({ stockItemId, packLevel: packLevels[0]!.name })
    }
  })
  return goods
}

const later = (column: string) => `${column} + copy.n * ${DAYS * DAY_MS}`
const laterPosition = (column: string) =>
  `substr('0' || (${later(`cast(substr(${column}, 1, 17) as integer)`)}), -17) || substr(${column}, 18)`
/** The ids of copies come after all others, as ids that are made later do. */
const laterId = (column: string) => `'~' || substr('0' || copy.n, -2) || ${column}`
const receipt = (column: string) => `${column} || '-' || copy.n`

/** The columns that differ in a copy. */
const OWN: Record<string, string> = {
  id: laterId('id'),
  sale_id: laterId('sale_id'),
  return_id: laterId('return_id'),
  entry_id: laterId('entry_id'),
  position: laterPosition('position'),
  first_position: laterPosition('first_position'),
  last_position: laterPosition('last_position'),
  at: later('at'),
  completed_at: later('completed_at'),
  returned_at: later('returned_at'),
  day: `date(day, '+' || (copy.n * ${DAYS}) || ' days')`,
  receipt_sequence: 'receipt_sequence + copy.n * 1000000',
  receipt_number: receipt('receipt_number'),
  return_number: receipt('return_number'),
}

/** The tables to copy, each with the condition for the rows of the days that were traded. */
const COPIED = {
  sales: 'completed_at >= :start',
  sale_taxes: 'completed_at >= :start',
  sale_tax_levies: 'true',
  return_taxes: 'true',
  return_tax_levies: 'true',
  fact_sale_lines: 'true',
  fact_return_lines: 'true',
  fact_stock_movements: 'at >= :start',
  stock_movements: 'position in (select position from fact_stock_movements where at >= :start)',
  fact_stock_item_days: 'day >= :day',
}

const copyUpTo = async ({ db }: StaffedPc, start: number): Promise<void> => {
  const day = `'${new Date(start).toISOString().slice(0, 10)}'`
  for (const [table, traded] of Object.entries(COPIED).toReversed()) {
    const { rows } = await sql<{ name: string }>`select name from pragma_table_info(${table})`.execute(db)
    const columns = rows.map(({ name }) => name)
    const values = columns.map(name => OWN[name] ?? `"${name}"`)
    const made = traded.replace(':start', String(start)).replace(':day', day)
    await sql
      .raw(
        `with recursive copy (n) as (select 1 union all select n + 1 from copy where n + 1 < ${COPIES})
        insert into "${table}" (${columns.map(name => `"${name}"`)})
        select ${values} from copy cross join (select * from "${table}" where ${made}) as traded`,
      )
      .execute(db)
  }
}
