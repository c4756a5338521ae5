/**
 * A role is changed on a PC that was apart while ten people who hold it recorded a hundred thousand things elsewhere: all
 * of that is judged again when the change arrives. Mostly nothing is found; at worst, every one of them was done without
 * the right. Beside it stands one plain reading of the same actions.
 */
import { bring, openPc } from '@corvessa/testing'
import { sql } from 'kysely'
import { measure, median } from './measure.ts'

const ENTRIES = 100_000
const PEOPLE = 10
const RUNS = 5

const pc = await openPc('a')
const apart = await openPc('b')
const { pharmacyId, businessId } = pc.core.device

type Permission = 'sell' | 'receiveStock' | 'exportData'
let held: Permission[] = ['sell', 'receiveStock']
await pc.write(async (_, add) => {
  await add('roleDefined', { roleId: 'cashier', businessId, name: 'Cashier', permissions: held, by: null })
  for (let person = 0; person < PEOPLE; person++) {
    await add('staffMemberAdded', {
      staffMemberId: `person-${person}`,
      businessId,
      name: `Person ${person}`,
      owner: false,
      pharmacyId,
      roleIds: ['cashier'],
      pinHash: '',
      pinIsOneTime: false,
      by: null,
    })
  }
})
await bring(pc, apart)

for (let at = 0; at < ENTRIES; at += 1000) {
  await pc.write(async (_, add) => {
    for (let payout = at; payout < at + 1000; payout++) {
      pc.clock.now += 1000
      const requestedBy = `person-${payout % PEOPLE}`
      const approval = { approvalId: '', requestedBy, approvedBy: '', approvedAt: 0, reason: 'other', note: null }
      await add('cashPayout', { payoutId: `${payout}`, tillSessionId: 'till', amount: 100, approval })
    }
  })
}

/**
 * Changes the role on the PC that was apart, early among what the other PC has recorded. Answers how long the change takes when
 * it arrives there, in milliseconds.
 */
const hear = async (allowed: Permission[]): Promise<number> => {
  apart.clock.now += 60_000
  const previous = held
  held = allowed
  await apart.write((_, add) =>
    add('roleChanged', { roleId: 'cashier', permissions: allowed, previousPermissions: previous, by: 'owner' }),
  )
  const [change] = (await apart.core.log.read(apart.core.device.id, 0, 1000)).slice(-1)
  return timeOf(() => pc.core.log.receive([change!]))
}

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The same flags written and removed by one statement each, in a table with the same indexes. */
const rawFlags = async () => {
  const { rows } = await sql<{ sql: string }>`select sql from sqlite_master
    where tbl_name = 'exceptions' and type in ('table', 'index') and sql is not null`.execute(pc.db)
  for (const { sql: ddl } of rows) {
    const copy = ddl.replaceAll(/"exceptions(\w*)"/g, '"copied_exceptions$1"')
    await sql.raw(copy).execute(pc.db)
  }
  const written = await timeOf(() => sql`insert into copied_exceptions select * from exceptions`.execute(pc.db))
  const removed = await timeOf(() =>
    sql`delete from copied_exceptions where entry_id in (select entry_id from exceptions)`.execute(pc.db),
  )
  await sql`drop table copied_exceptions`.execute(pc.db)
  return { written, removed }
}

const none: number[] = []
const all: number[] = []
const gone: number[] = []
const raw: { read: number; written: number; removed: number }[] = []
for (let run = 0; run < RUNS; run++) {
  none.push(await hear(['sell', 'exportData']))
  const read = await timeOf(() =>
    sql`select sum(length(entry_id)) from staff_actions where needs <> 'receiveStock'`.execute(pc.db),
  )
  all.push(await hear(['exportData']))
  raw.push({ read, ...(await rawFlags()) })
  gone.push(await hear(['sell', 'receiveStock']))
}

const report = (what: string, took: number[], of: keyof (typeof raw)[number]) =>
  measure(`late_role_change_${what}`, { value: median(took), unit: 'ms', raw: median(raw.map(one => one[of])) })
report('nothing_found', none, 'read')
report('all_flagged', all, 'written')
report('no_longer_flagged', gone, 'removed')
await pc.close()
await apart.close()
