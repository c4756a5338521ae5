/**
 * A whole pharmacy is counted: 3,000 stock items with a year of deliveries and sales behind them, of which a third differ
 * from what was on record. The approval is one entry, and a sale waits as long; beside it stand the bare rows that it
 * leaves. Then what a manager looks at before it, the lines that differ most, beside the bare read of as many.
 */
import { openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { sql } from 'kysely'
import { measure, medianTime } from './measure.ts'

const ITEMS = 3000
const WEEKS = 52
const WEEK = 7 * 86_400_000
const LINES = 100

const [pc] = await openStaffedPcs('a')
const { core, db, clock } = pc
const names = Array.from({ length: ITEMS }, (_, at) => `Product ${at}`)
const goods = await stockShelves(pc, names, { quantity: 0 })
const inParts = Array.from({ length: ITEMS / LINES }, (_, at) => goods.slice(at * LINES, (at + 1) * LINES))
for (let week = 0; week < WEEKS; week++) {
  clock.now += WEEK
  await openTill(pc)
  for (const part of inParts) {
    if (week % 4 === 0) {
      const batch = { quantity: 10, batchNumber: `B${week}`, expiry: `2028-01-${10 + (week % 20)}`, costPerPack: 300 }
      const lines = part.map(item => ({ ...item, ...batch }))
      await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV', lines })
    }
    await sell(
      pc,
      part.map(item => ({ ...item, quantity: 2 })),
    )
  }
  await core.execute({ type: 'closeTillSession', countedCash: 0 })
  await pc.signIn('owner')
}

const { countId } = await core.execute({ type: 'startStockCount' })
const countOne = async (at: number) => {
  clock.now += 1000
  const { stockItemId } = goods[at % ITEMS]!
  const onRecord = await core.query({ type: 'stockItemQuantity', stockItemId })
  const quantity = Math.max(onRecord + (at % 3 === 0 ? (at % 40) - 20 : 0), 0)
  await core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
}
for (let at = 0; at < ITEMS; at++) await countOne(at)
let again = 0
const line = await medianTime(100, () => countOne(again++))
await core.execute({ type: 'finishStockCount', countId })

const bare = new Database(':memory:')
const readBare = await (async () => {
  bare.exec('create table lines (id text primary key, difference integer, facts text)')
  const insert = bare.prepare('insert into lines values (?, ?, ?)')
  for (const [at, item] of goods.entries()) insert.run(item.stockItemId, at % 40, JSON.stringify(item))
  const read = bare.prepare('select * from lines order by abs(difference) desc, id limit 50')
  return medianTime(100, async () => read.all())
})()
const byDifference = await medianTime(30, () => core.query({ type: 'stockCountLines', countId, sort: 'difference' }))

const tables = [
  ...(['stock_movements', 'approval_items', 'stock_count_compared', 'counted_stock_items'] as const),
  ...(['fact_stock_movements', 'fact_stock_item_days'] as const),
]
const rowsIn = () => Promise.all(tables.map(table => db.selectFrom(table).selectAll().execute() as Promise<object[]>))
const before = await rowsIn()
const approvalId = await pc.approve({ kind: 'stockCount', countId })
const start = performance.now()
const { adjusted } = await core.execute({ type: 'approveStockCount', countId, approvalId })
const approval = performance.now() - start
if (adjusted < ITEMS / 4) throw new Error(`Only ${adjusted} lines differed.`)

/** The same rows written with prepared statements and nothing else. */
const after = await rowsIn()
const inserts: [insert: Database.Statement, rows: object[]][] = []
for (const [at, table] of tables.entries()) {
  const { rows: made } = await sql<{ sql: string }>`select sql from sqlite_master
    where tbl_name = ${table} and sql is not null`.execute(db)
  for (const { sql: ddl } of made) bare.exec(ddl)
  const known = new Set(before[at]!.map(row => JSON.stringify(row)))
  const written = after[at]!.filter(row => !known.has(JSON.stringify(row)))
  if (written[0]) {
    const places = Object.keys(written[0]).map(() => '?')
    inserts.push([bare.prepare(`insert into ${table} values (${places.join(', ')})`), written])
  }
}
const startBare = performance.now()
bare.transaction(() => {
  for (const [insert, rows] of inserts) for (const row of rows) insert.run(Object.values(row))
})()
const bareRows = performance.now() - startBare

measure('count-a-line-of-3000', { value: line, unit: 'ms', raw: readBare })
measure('count-lines-by-difference', { value: byDifference, unit: 'ms', raw: readBare })
measure('approve-count-of-3000', { value: approval, unit: 'ms', raw: bareRows })

bare.close()
await pc.close()
