/**
 * How long the stock and the costs of a sale take, on a stock item of three weeks and on the fastest mover of three years:
 * history must not slow a sale. Then a sale that comes a week late to the fastest mover: it changes what the delivery since
 * then has made of the average cost, and so the cost of all that was sold after it.
 */
import { projectionRules, recordMovement, recordSaleFacts, replayPosition } from '@corvessa/domain-core/testing'
import { ANY_SIGNATURE, bring, openPc, type PharmacyPc } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'

const DAY = 86_400_000
const RUNS = 1000
const LATE = 15

const pc = await openPc('a')
const apart = await openPc('b')
const now = pc.clock.now
const receipts = new Map<PharmacyPc, number>()

const saleOf = (at: PharmacyPc, stockItemId: string, batchId: string) => {
  const receiptSequence = (receipts.get(at) ?? 0) + 1
  receipts.set(at, receiptSequence)
  const receiptNumber = `${at.core.device.receiptPrefix}-${receiptSequence}`
  const packs = { packLevel: 'tablet', quantity: 1, baseUnitsPerPack: 1, baseUnitQuantity: 1 }
  return {
    saleId: receiptNumber,
    receiptSequence,
    receiptNumber,
    currency: 'GHS',
    countryPackVersion: '1',
    total: 50,
    lines: [{ stockItemId, batchId, ...packs, unitPrice: 50, lineTotal: 50 }],
  }
}

/** So many movements over so many days up to now, all batches but the last three sold out. */
const trading = (stockItemId: string, batches: number, movements: number, days: number) => {
  const perBatch = Math.floor(movements / batches)
  return Array.from({ length: batches * perBatch }, (_, movement) => {
    const [batch, sale] = [Math.floor(movement / perBatch), movement % perBatch]
    const at = Math.round(now - days * DAY * (1 - movement / (batches * perBatch)))
    return { at, stockItemId, batch, delivered: sale > 0 ? 0 : perBatch - 1 + (batch < batches - 3 ? 0 : 2000) }
  })
}
const young = { id: 'young', batch: 'young 2' }
const old = { id: 'old', batch: 'old 35' }
const history = [
  ...trading(old.id, 36, 20_000, 1095),
  { at: now - 3 * DAY, stockItemId: old.id, batch: 36, delivered: 1000 },
  ...trading(young.id, 3, 60, 21),
].toSorted((a, b) => a.at - b.at)
for (let written = 0; written < history.length; written += 500) {
  await pc.write(async (_, add) => {
    for (const { at, stockItemId, batch, delivered } of history.slice(written, written + 500)) {
      pc.clock.now = at
      const batchId = `${stockItemId} ${batch}`
      const packs = { packLevel: 'tablet', quantity: delivered, baseUnitsPerPack: 1, baseUnitQuantity: delivered }
      const line = { batchId, stockItemId, ...packs, batchNumber: '1', expiry: '2028-01-31', costPerPack: 20 + batch }
      if (delivered === 0) await add('sale', saleOf(pc, stockItemId, batchId))
      else await add('delivery', { deliveryId: batchId, supplierInvoiceNumber: '1', lines: [line] })
    }
  })
}

/** In microseconds, for all that a sale of one line does to stock and costs. */
const times = new Map<string, number[]>([
  [young.id, []],
  [old.id, []],
])
pc.clock.now = now
const top = (await pc.core.log.heads())[0]!
for (let run = 0; run < RUNS; run++) {
  for (const { id, batch } of run % 2 ? [young, old] : [old, young]) {
    const sequence = top.sequence + run * 2 + 1
    const payload = saleOf(pc, id, batch)
    const placed = { deviceId: pc.core.device.id, sequence, order: now + run }
    const entry = {
      ...placed,
      id: `sale ${id} ${run}`,
      pharmacyId: pc.core.device.pharmacyId,
      type: 'sale',
      version: 6,
      rawTime: now,
      correctedTime: now,
      timeProof: 'none',
      previousHash: null,
      hash: '',
      payload,
      signature: ANY_SIGNATURE,
    }
    const position = replayPosition(entry)
    await pc.db.transaction().execute(async trx => {
      const start = performance.now()
      const place = { entryId: entry.id, part: 0, position, saleId: payload.saleId }
      await recordMovement(trx, place, { stockItemId: id, batchId: batch, baseUnits: -1 })
      await recordSaleFacts(trx, entry, position)
      await projectionRules.stock?.recompute(trx, id, position)
      times.get(id)!.push((performance.now() - start) * 1000)
    })
  }
}

/** The same rows written with prepared statements and nothing else. */
const raw = async (): Promise<number> => {
  const tables = ['stock_movements', 'fact_sale_lines', 'fact_stock_movements', 'fact_stock_item_days'] as const
  const db = new Database(':memory:')
  const inserts: [insert: Database.Statement, rows: object[]][] = []
  for (const table of tables) {
    const { rows: made } = await sql<{ sql: string }>`select sql from sqlite_master
      where tbl_name = ${table} and sql is not null`.execute(pc.db)
    for (const { sql: ddl } of made) db.exec(ddl)
    const rows = await pc.db.selectFrom(table).selectAll().limit(RUNS).execute()
    const places = Object.keys(rows[0]!).map(() => '?')
    inserts.push([db.prepare(`insert into ${table} values (${places.join(', ')})`), rows])
  }
  const taken: number[] = []
  for (let run = 0; run < RUNS; run++) {
    db.exec('begin')
    const start = performance.now()
    for (const [insert, rows] of inserts) if (run < rows.length) insert.run(Object.values(rows[run]!))
    taken.push((performance.now() - start) * 1000)
    db.exec('commit')
  }
  db.close()
  return median(taken)
}
const [ofYoung, ofOld] = [median(times.get(young.id)!), median(times.get(old.id)!)]
const rawSale = await raw()
measure('stock-of-a-sale-3-weeks', { value: ofYoung, unit: 'us', raw: rawSale })
measure('stock-of-a-sale-3-years', { value: ofOld, unit: 'us', raw: rawSale })
measure('stock-of-a-sale-3-years-beside-3-weeks', { value: ofOld, unit: 'us', raw: ofYoung })

const late: number[] = []
for (let run = 0; run < LATE; run++) {
  apart.clock.now = now - 7 * DAY + run * 1000
  await apart.write((_, add) => add('sale', saleOf(apart, old.id, old.batch)))
  const start = performance.now()
  await bring(apart, pc)
  late.push(performance.now() - start)
}
measure('sale-a-week-late', { value: median(late), unit: 'ms', raw: rawSale / 1000 })

await pc.close()
await apart.close()
