/**
 * What one more entry costs as the log grows: recording one, taking in two hundred, and working everything out anew.
 * Beside each stands the same rows written with prepared statements and nothing else.
 */
import { openPc, type PharmacyPc } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'

const SIZES = [1000, 10_000, 100_000]
const APPENDED = 1000
const RECEIVED = 200

const approval = {
  approvalId: 'x',
  requestedBy: 'ama',
  approvedBy: 'kofi',
  approvedAt: 1,
  reason: 'transport',
  note: null,
}

/** Adds the people who record the entries, since each entry is judged by what its person was allowed. */
const staff = async (pc: PharmacyPc) => {
  const { pharmacyId, businessId } = pc.core.device
  const role = { roleId: 'all', businessId, name: 'All', permissions: ['sell', 'editStockItems'], by: null }
  const person = { businessId, pharmacyId, owner: false, roleIds: ['all'], pinHash: '', pinIsOneTime: false, by: null }
  await pc.write(async (_, add) => {
    await add('roleDefined', role)
    for (const staffMemberId of ['ama', 'kofi']) {
      await add('staffMemberAdded', { ...person, staffMemberId, name: staffMemberId })
    }
  })
}

/** Records a mix of entry types. */
const record = (pc: PharmacyPc, entries: number, from: number) =>
  pc.write(async (_, add) => {
    for (let at = from; at < from + entries; at++) {
      pc.clock.now += 1000
      const productId = `product ${at % 500}`
      if (at % 4 === 0)
        await add('packLevelAdded', { productId, packLevel: { name: 'box', baseUnits: at + 1 }, by: 'ama' })
      else if (at % 4 === 1) await add('regulatoryAttributesSet', { productId, controlled: at % 8 === 1, by: 'ama' })
      else await add('cashPayout', { payoutId: `payout ${at}`, tillSessionId: 'till', amount: at, approval })
    }
  })

const perEntry = async (entries: number, work: () => Promise<unknown>): Promise<number> => {
  const start = performance.now()
  await work()
  return ((performance.now() - start) * 1000) / entries
}

/** How long the rows of a log of this size take when they are written into the same tables by hand. */
const rawCost = async (pc: PharmacyPc, entries: number, entriesATransaction: number): Promise<number> => {
  const rows = await pc.db.selectFrom('entries').selectAll().orderBy('sequence').limit(entries).execute()
  const payouts = await pc.db.selectFrom('cash_payouts').selectAll().limit(entries).execute()
  const { rows: made } = await sql<{ sql: string }>`select sql from sqlite_master
    where tbl_name in ('entries', 'cash_payouts') and sql is not null`.execute(pc.db)
  const db = new Database(':memory:')
  for (const { sql: ddl } of made) db.exec(ddl)
  const insert = (table: string, row: object) =>
    db.prepare(
      `insert into ${table} values (${Object.keys(row)
        .map(() => '?')
        .join(', ')})`,
    )
  const insertEntry = insert('entries', rows[0]!)
  const insertPayout = insert('cash_payouts', payouts[0]!)
  const cost = await perEntry(entries, async () => {
    for (let at = 0; at < entries; at += entriesATransaction) {
      db.exec('begin')
      for (const [place, row] of rows.slice(at, at + entriesATransaction).entries()) {
        insertEntry.run(Object.values(row))
        const payout = payouts[at + place]
        if (payout) insertPayout.run(Object.values(payout))
      }
      db.exec('commit')
    }
  })
  db.close()
  return cost
}

for (const size of SIZES) {
  const pc = await openPc('a')
  const other = await openPc('b')
  await staff(pc)
  for (let at = 0; at < size; at += 500) await record(pc, 500, at)

  const appends: number[] = []
  for (let at = 0; at < APPENDED; at++) appends.push(await perEntry(1, () => record(pc, 1, size + at)))
  measure(`append_${size}`, { value: median(appends), unit: 'us', raw: await rawCost(pc, APPENDED, 1) })

  const { id } = pc.core.device
  for (let at = 0; at < size; at += RECEIVED) await other.core.log.receive(await pc.core.log.read(id, at, RECEIVED))
  const receipts: number[] = []
  for (let at = size; at < size + APPENDED; at += RECEIVED) {
    const batch = await pc.core.log.read(id, at, RECEIVED)
    receipts.push(await perEntry(RECEIVED, () => other.core.log.receive(batch)))
  }
  measure(`receive_${size}`, { value: median(receipts), unit: 'us', raw: await rawCost(pc, RECEIVED, RECEIVED) })

  const replaying = await perEntry(size + APPENDED, () => pc.core.rebuildProjections())
  measure(`replay_${size}`, { value: replaying, unit: 'us', raw: await rawCost(pc, size, size) })
  await pc.close()
  await other.close()
}
