/**
 * How long an owner or manager waits for the activity log and the exceptions register: with 5000 entries, and with 500,000 of
 * three years. One sale in five was on prescription and raised an exception. Beside each answer stands the bare read of a page.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openEncryptedDatabase } from '@corvessa/app/testing'
import { reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import { openDispensary, openPc, sell, staffPcs, stockShelves } from '@corvessa/testing'
import { Kysely, sql } from 'kysely'
import { measure, medianTime } from './measure.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'oversight-bench-'))
const database = reusingStatements(openEncryptedDatabase(path.join(folder, 'a.db'), 'ab'.repeat(32)))
const [pc] = await staffPcs(await openPc('a', { db: new Kysely({ dialect: sqliteDialect(database) }) }))
const { core, db, clock, people } = pc
const dispense = await openDispensary(pc)
const { patientId } = await core.execute({ type: 'addPatient', name: 'Kojo Antwi' })
const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])

/** Ten true sales, two of them by somebody else; the rest are copies of them, on other days. */
const first = (await core.log.heads())[0]!.sequence + 1
for (let at = 0; at < 10; at++) {
  clock.now += 60_000
  if (at === 8) await pc.signIn('seller')
  if (at < 2) await dispense({ patientId, controlled: true })
  else
    await sell(pc, [{ ...(at === 3 ? gauze : soap), quantity: 1 }], {
      payments: [{ method: at < 4 ? 'momo' : 'cash' }],
    })
}
await pc.signIn('owner')

const APART_MS = 3_600_000
const receipt = `'AX-' || substr('000000' || (cast(substr(receipt_number, 4) as integer) + 10 * copy.n), -6)`
const later = (column: string) => `${column} + copy.n * ${APART_MS}`
/** The columns that differ in a copy: the ids of sales and entries, and their times and numbers. */
const OWN: Record<string, string> = {
  id: `id || ' ' || copy.n`,
  sale_id: `sale_id || ' ' || copy.n`,
  entry_id: `entry_id || ' ' || copy.n`,
  position: `substr('0' || (${later('cast(substr(position, 1, 17) as integer)')}), -17) || substr(position, 18)`,
  at: later('at'),
  completed_at: later('completed_at'),
  receipt_sequence: 'receipt_sequence + 10 * copy.n',
  receipt_number: receipt,
  search: `coalesce(replace(search, lower(receipt_number), lower(${receipt})), search)`,
}

const copyUpTo = async (from: number, to: number) => {
  for (const table of ['sales', 'activity', 'exceptions']) {
    const { rows } = await sql<{ name: string }>`select name from pragma_table_info(${table})`.execute(db)
    const columns = rows.map(({ name }) => name)
    const values = columns.map(name => OWN[name] ?? `"${name}"`)
    const made =
      table === 'sales' ? '' : `where entry_id not like '% %' and cast(substr(position, -12) as integer) >= ${first}`
    await sql
      .raw(
        `with recursive copy (n) as (select ${from} union all select n + 1 from copy where n + 1 < ${to})
        insert into "${table}" (${columns.map(name => `"${name}"`)})
        select ${values} from copy cross join (select * from "${table}" ${made || `where id not like '% %'`})`,
      )
      .execute(db)
  }
}

const day = (at: number) => new Date(clock.now + at * 86_400_000).toISOString().slice(0, 10)
const { staffMemberId } = people.seller

let copied = 1
for (const [size, entries] of [
  ['5k', 5000],
  ['500k', 500_000],
] as const) {
  await copyUpTo(copied, entries / 23)
  copied = Math.ceil(entries / 23)
  const raw = await medianTime(50, () => db.selectFrom('activity').selectAll().orderBy('position').limit(100).execute())
  const ask = async (name: string, question: object) => {
    const value = await medianTime(10, () => core.query(question as never))
    const { total } = (await core.query(question as never)) as { total?: number }
    if (process.env.TOTALS) console.log(name, total)
    measure(`${name}-${size}`, { value, unit: 'ms', raw })
  }
  const lastWeek = { from: day((copied * APART_MS) / 86_400_000 - 7), to: day((copied * APART_MS) / 86_400_000) }
  for (const type of ['activity', 'exceptions']) {
    for (const [what, text] of [
      ['all', ''],
      ['number', '000123'],
      ['a-fiftieth', 'ax-00'],
      ['a-fifth', 'esi'],
      ['two-letters', 'mo'],
    ]) {
      await ask(`${type}-${what}`, { type, text })
    }
    await ask(`${type}-somebody`, { type, staffMemberId })
    await ask(`${type}-week`, { type, ...lastWeek })
    await ask(`${type}-since-a-week`, { type, from: lastWeek.from })
    await ask(`${type}-first-half`, { type, to: day((copied * APART_MS) / 86_400_000 / 2) })
  }
  await ask('activity-sales', { type: 'activity', activityType: 'sale' })
  await ask('activity-sales-week', { type: 'activity', activityType: 'sale', ...lastWeek })
  await ask('activity-momo-sales', { type: 'activity', activityType: 'sale', text: 'momo' })
  await ask('activity-somebody-sales-year', { type: 'activity', activityType: 'sale', staffMemberId, to: day(365) })
  await ask('activity-staff', { type: 'activity', activityType: 'staff' })
  await ask('exceptions-unseen', { type: 'exceptions', seen: false })
  await ask('exceptions-unseen-amount', { type: 'exceptions', seen: false, sort: 'amount' })
  await ask('exceptions-unseen-kind', { type: 'exceptions', seen: false, kind: 'dispensing' })
  await ask('exceptions-unseen-medicines', { type: 'exceptions', seen: false, category: 'medicines' })
  await ask('exceptions-seen', { type: 'exceptions', seen: true })
  await ask('exceptions-medicines', { type: 'exceptions', category: 'medicines' })
  await ask('exceptions-amount', { type: 'exceptions', sort: 'amount' })
  await ask('exceptions-summary', { type: 'exceptionSummary' })
  await ask('activity-devices', { type: 'activityDevices' })
}
await pc.close()
await rm(folder, { recursive: true, force: true })
