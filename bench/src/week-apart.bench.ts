/**
 * A PC that was apart for a week brings 5,000 sales of the stock items that the others have sold and received meanwhile.
 * A sale at the counter waits at most as long as one received batch takes. Beside it stands the batch's rows written with
 * prepared statements and nothing else.
 */
import { bring, openPc, type PharmacyPc } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'

const DAY = 86_400_000
const SALES = 5000
const ITEMS = 1000
const BATCH = 200

const here = await openPc('a')
const apart = await openPc('b')
const start = here.clock.now

/** Few stock items make up most of the sales. */
const itemOf = (sale: number) => Math.floor(ITEMS * ((sale * 0.618) % 1) ** 3)

const deliver = (pc: PharmacyPc, at: number, named: string) =>
  pc.write(async (_, add) => {
    pc.clock.now = at
    const lines = Array.from({ length: ITEMS }, (_, item) => ({
      ...{ batchId: `${named} ${item}`, stockItemId: `item ${item}`, packLevel: 'tablet', quantity: 500 },
      ...{ baseUnitsPerPack: 1, baseUnitQuantity: 500, batchNumber: '1', expiry: '2028-01-31' },
      costPerPack: named === 'first' ? 20 : 30,
    }))
    await add('delivery', { deliveryId: named, supplierInvoiceNumber: '1', lines })
  })

/** Half a week's sales after the other. */
const sell = async (pc: PharmacyPc, from: number, to: number) => {
  for (let sold = from; sold < to; sold += 500) {
    await pc.write(async (_, add) => {
      for (let sale = sold + 1; sale <= sold + 500; sale++) {
        pc.clock.now = start + Math.round((7 * DAY * sale) / SALES)
        const receiptNumber = `${pc.core.device.receiptPrefix}-${sale}`
        const item = itemOf(sale)
        const packs = { packLevel: 'tablet', quantity: 1, baseUnitsPerPack: 1, baseUnitQuantity: 1 }
        const line = { stockItemId: `item ${item}`, batchId: `first ${item}`, ...packs, unitPrice: 50, lineTotal: 50 }
        const receipt = { saleId: receiptNumber, receiptSequence: sale, receiptNumber, currency: 'GHS' }
        await add('sale', { ...receipt, countryPackVersion: '1', lines: [line], total: 50 })
      }
    })
  }
}

await deliver(here, start - DAY, 'first')
await bring(here, apart)
await sell(apart, 0, SALES)
await sell(here, 0, SALES / 2)
await deliver(here, here.clock.now, 'second')
await sell(here, SALES / 2, SALES)

/** The same entries, in the same table and nothing else. */
const rawBatch = async (): Promise<number> => {
  const { rows: made } = await sql<{ sql: string }>`select sql from sqlite_master
    where tbl_name = 'entries' and sql is not null`.execute(here.db)
  const rows = await apart.db.selectFrom('entries').selectAll().where('type', '=', 'sale').execute()
  const bare = new Database(':memory:')
  for (const { sql: ddl } of made) bare.exec(ddl)
  const insert = bare.prepare(`insert into entries values (${Object.keys(rows[0]!).map(() => '?')})`)
  const times: number[] = []
  for (let at = 0; at < rows.length; at += BATCH) {
    const began = performance.now()
    bare.transaction(() => {
      for (const row of rows.slice(at, at + BATCH)) insert.run(Object.values(row))
    })()
    times.push(performance.now() - began)
  }
  bare.close()
  return median(times)
}

const { id } = apart.core.device
const batches: number[] = []
for (let after = 0; after < SALES; after += BATCH) {
  const entries = await apart.core.log.read(id, after, BATCH)
  const began = performance.now()
  await here.core.log.receive(entries)
  batches.push(performance.now() - began)
}
const raw = await rawBatch()
measure('week-apart-longest-wait', { value: Math.max(...batches), unit: 'ms', raw })
measure('week-apart-an-entry', {
  value: (batches.reduce((sum, time) => sum + time, 0) * 1000) / SALES,
  unit: 'us',
  raw: (raw * 1000) / BATCH,
})

await here.close()
await apart.close()
