import { compareRows, openPc, openSqlite, openStaffedPcs, type PharmacyPc, projectedRows } from '@corvessa/testing'
import { sql } from 'kysely'
import { afterEach, describe, expect, test } from 'vitest'
import { dropProjections } from './database/schema.ts'
import type { Transaction } from './database/tables.ts'
import { flagDerived } from './oversight/exceptions.ts'
import { DomainError } from './vocabulary/refusal.ts'

const opened: PharmacyPc[] = []
const open = async (...given: Parameters<typeof openPc>) => {
  const pc = await openPc(...given)
  opened.push(pc)
  return pc
}
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

const payout = {
  payoutId: 'payout',
  tillSessionId: 'till',
  amount: 500,
  approval: {
    approvalId: 'a',
    requestedBy: 'ama',
    approvedBy: 'kofi',
    approvedAt: 1,
    reason: 'other',
    note: 'transport',
  },
}
const level = { productId: 'p', packLevel: { name: 'box', baseUnits: 10 }, by: 'ama' }

describe('what is recorded together stands or falls together', () => {
  test.each<[string, (trx: Transaction) => Promise<void>]>([
    ['a refusal', async () => Promise.reject(new DomainError('refused', 'No.'))],
    [
      'a row that cannot be written',
      trx =>
        trx
          .insertInto('core_meta')
          .values({ key: 'deviceId', value: '' })
          .execute()
          .then(() => {}),
    ],
  ])('%s takes every entry of the command back', async (_, fail) => {
    const { core, write, db } = await open()
    await write((_, add) => add('packLevelAdded', level))
    const failing = write(async (trx, add) => {
      await add('cashPayout', payout)
      await add('packLevelAdded', level)
      await fail(trx)
    })
    await expect(failing).rejects.toThrow()
    expect(await db.selectFrom('cash_payouts').selectAll().execute()).toEqual([])
    expect(await write((_, add) => add('packLevelAdded', level))).toBe(`${core.device.id}-2`)
  })

  test('an own entry that cannot be projected fails its command', async () => {
    const { core, write } = await open()
    await write((_, add) => add('cashPayout', payout))
    await expect(write((_, add) => add('cashPayout', payout))).rejects.toMatchObject({
      code: 'SQLITE_CONSTRAINT_PRIMARYKEY',
    })
    expect(await core.log.heads()).toMatchObject([{ sequence: 1 }])
  })

  test('a text with control characters, or too long, is never recorded', async () => {
    const { core, write } = await open()
    const named = (name: string) =>
      write((_, add) => add('packLevelAdded', { ...level, packLevel: { name, baseUnits: 1 } }))
    await expect(named('a\u0000b')).rejects.toMatchObject({ code: 'invalidText' })
    await expect(named('😀'.repeat(750_000))).rejects.toMatchObject({ code: 'entryTooLarge' })
    expect(await core.log.heads()).toEqual([])
  })
})

test('reads wait for the transaction in progress, and transactions never interleave', async () => {
  const { write, db } = await open()
  const seen: string[] = []
  const others: Promise<unknown>[] = []
  await write(async (_, add) => {
    await add('packLevelAdded', level)
    others.push(
      db
        .selectFrom('entries')
        .select('id')
        .execute()
        .then(rows => seen.push(`read ${rows.length}`)),
      write(async () => void seen.push('next')),
    )
    await new Promise(resolve => setTimeout(resolve, 20))
    await add('packLevelAdded', level)
    seen.push('first')
  })
  await Promise.all(others)
  expect(seen).toEqual(['first', 'read 2', 'next'])
})

test('while this PC may not add to its chain, nothing is recorded and queries still answer', async () => {
  const refused = new DomainError('olderCopy', 'This PC records nothing now.')
  const written: number[] = []
  let behind = false
  const { core, write } = await open('a', {
    ownEntries: {
      ready: async () => {},
      check: () => {
        if (behind) throw refused
      },
      written: sequence => void written.push(sequence),
    },
  })
  await write(async (_, add) => {
    await add('packLevelAdded', level)
    await add('packLevelAdded', level)
  })
  behind = true
  await expect(write((_, add) => add('packLevelAdded', level))).rejects.toBe(refused)
  expect(written).toEqual([2])
  expect(await core.query({ type: 'entries' })).toHaveLength(2)
})

test.each(['toString', '__proto__', 'constructor', undefined])('%s is no command and no query', async type => {
  const { core } = await open()
  const record = { type } as never
  await expect(core.execute(record)).rejects.toMatchObject({
    code: 'unknownCommand',
    message: `There is no command "${type}".`,
  })
  await expect(core.query(record)).rejects.toMatchObject({ code: 'unknownQuery' })
})

test('what is no record, or one nested without end, is refused like any unknown command', async () => {
  const { core } = await open()
  const deep = JSON.parse('['.repeat(200_000) + ']'.repeat(200_000))
  for (const record of [null, [], 'signIn', { type: deep }, { type: 'signIn', staffMemberId: deep, pin: '4071' }]) {
    await expect(core.execute(record as never)).rejects.toMatchObject({ code: 'unknownCommand' })
  }
  for (const record of [null, { type: deep }, { type: 'product', productId: deep }]) {
    await expect(core.query(record as never)).rejects.toMatchObject({ code: 'unknownQuery' })
  }
})

describe('opening a database again', () => {
  const shown = ({ db }: PharmacyPc) => db.selectFrom('added_pack_levels').select('name').execute()
  const meta = ({ db }: PharmacyPc, key: string, value: string) =>
    db.updateTable('core_meta').set({ value }).where('key', '=', key).execute()
  /** Flags an entry type as too new, as an earlier program did that didn't know it yet. */
  const holdsUnknown = ({ db }: PharmacyPc) => {
    const facts = { kind: 'newerVersion', subject: 'packLevelAdded', detail: '1–3', count: 2 } as const
    return db
      .transaction()
      .execute(trx => flagDerived(trx, 'newer:pc:packLevelAdded', { correctedTime: 1, deviceId: 'pc' }, '1', facts))
  }

  test.each<[string, (pc: PharmacyPc) => Promise<unknown>, string]>([
    ['rebuilds nothing when nothing changed', async () => {}, 'changed by hand'],
    ['rebuilds after an earlier program', pc => meta(pc, 'projectionsVersion', '57'), 'box'],
    [
      'ends a rebuild that broke off',
      async pc => {
        await meta(pc, 'projectionsVersion', 'due')
        await pc.db.transaction().execute(dropProjections)
      },
      'box',
    ],
    ['rebuilds for another time zone', pc => meta(pc, 'analyticsTimeZone', 'Europe/Paris'), 'box'],
  ])('%s', async (_, before, name) => {
    const pc = await open()
    await pc.write((_, add) => add('packLevelAdded', level))
    await pc.db.updateTable('added_pack_levels').set({ name: 'changed by hand' }).execute()
    await before(pc)
    await openPc('a', { db: pc.db })
    expect(await shown(pc)).toEqual([{ name }])
    expect(await pc.db.selectFrom('core_meta').selectAll().orderBy('key').execute()).toMatchObject([
      { key: 'analyticsTimeZone', value: 'Africa/Accra' },
      { key: 'deviceId' },
      { key: 'projectionIndexes' },
      { key: 'projectionsVersion' },
    ])
  })

  test('goes on where a start was ended that worked everything out', async () => {
    const pc = await open()
    await pc.write((_, add) => add('staffSignedIn', { staffMemberId: 'ama' }))
    await sql`with recursive made (n) as (select 1 union all select n + 1 from made where n < 21500)
      insert into entries select id || n, pharmacy_id, device_id, sequence + n, raw_time, corrected_time, order_key + n, type,
        version, payload, hash, hash || n, signature, time_proof, attested_time from entries, made`.execute(pc.db)
    await meta(pc, 'projectionsVersion', '57')
    const begin = async (endAt: number) => {
      const told: number[] = []
      const noteWorkedOut = (done: number, of: number) => {
        // The progress also counts dropping the old tables before the entries, and making the indexes after them.
        const entries = done - (of - 21_501) / 2
        if (entries > 0) told.push(entries)
        if (entries === endAt) throw new Error('ended')
        return true
      }
      await openPc('a', { db: pc.db, noteWorkedOut }).catch(() => {})
      return told
    }
    expect(await begin(21_000)).toHaveLength(21)
    // Now it begins anew, since this program can show the entries that the earlier one only flagged.
    await holdsUnknown(pc)
    expect(await begin(21_000)).toHaveLength(21)
    expect(await begin(-1)).toEqual([20_000, 21_000, 21_501])
    expect(await begin(-1)).toEqual([])
    const rows = await projectedRows(pc)
    expect(rows.get('activity')).toHaveLength(21_501)
    await pc.core.rebuildProjections()
    compareRows('In one go, and in two', await projectedRows(pc), rows)
  })

  test('replaces the indexes that an earlier program made otherwise, and works out nothing anew', async () => {
    const pc = await open()
    await pc.write(async (_, add) => {
      await add('packLevelAdded', level)
      for (let made = 0; made < 70; made++) await add('cashPayout', { ...payout, payoutId: `payout ${made}` })
    })
    await pc.db.updateTable('added_pack_levels').set({ name: 'changed by hand' }).execute()
    const indexes = async () => {
      const { rows } = await sql`select name, sql from sqlite_schema where type <> 'table' or name like '%words'
        order by name`.execute(pc.db)
      return rows
    }
    const made = await indexes()
    const { value } = await pc.db
      .selectFrom('core_meta')
      .select('value')
      .where('key', '=', 'projectionIndexes')
      .executeTakeFirstOrThrow()
    const earlier: Record<string, string> = {
      ...JSON.parse(value),
      activity_device_position: 'create index if not exists "activity_device_position" on "activity" ("device_id")',
      activity_gone: 'create index if not exists "activity_gone" on "activity" ("at")',
      exception_words: 'create virtual table if not exists "exception_words" using fts5 ("type")',
    }
    for (const name of ['activity_device_position', 'activity_gone']) {
      await sql`drop index if exists ${sql.id(name)}`.execute(pc.db)
      await sql.raw(earlier[name]!).execute(pc.db)
    }
    await sql`insert into exception_words (exception_words) values ('delete-all')`.execute(pc.db)
    await meta(pc, 'projectionIndexes', JSON.stringify(earlier))
    await openPc('a', { db: pc.db })
    expect(await indexes()).toEqual(made)
    expect((await shown(pc))[0]).toEqual({ name: 'changed by hand' })
    const { rows } = await sql`select rowid from exception_words where exception_words match '"transport"'`.execute(
      pc.db,
    )
    expect(rows).toHaveLength(64)
  })

  test('shows what an earlier program could only hold', async () => {
    const pc = await open()
    await holdsUnknown(pc)
    await openPc('a', { db: pc.db })
    expect(await pc.db.selectFrom('exceptions').select('entry_id').execute()).toEqual([])
  })

  test('refuses one of an early development build, and touches nothing in it', async () => {
    const db = openSqlite()
    await db.schema.createTable('entries').addColumn('id', 'text').execute()
    await expect(openPc('a', { db })).rejects.toMatchObject({ code: 'databaseTooOld' })
    expect(await db.introspection.getTables()).toHaveLength(1)
    await db.destroy()
  })
})

test('proofs of the time that become checkable attest their entries, and nobody waits until the log is replayed', async () => {
  const proven = new Map<string, number>()
  const { core, write, clock, db } = await open('a', {
    timeProofs: { provenTime: proof => proven.get(proof) ?? null },
    clock: { correctedNow: () => 5_000_000, rawNow: () => 0, timeProof: () => 'proof' },
  })
  clock.now = 0
  await write((_, add) => add('packLevelAdded', level))
  expect(await core.reattest()).toBe(0)
  proven.set('proof', 1_000_000)
  await db.updateTable('device_clocks').set({ max_time: 7 }).execute()
  expect(await core.reattest()).toBe(1)
  expect(await db.selectFrom('device_clocks').select('max_time').execute()).toEqual([{ max_time: 7 }])
  expect(await core.reattest()).toBe(0)
  expect(await db.selectFrom('entries').select('attested_time').execute()).toEqual([{ attested_time: 1_600_000 }])
})

test('an owner outside the program reads who works here', async () => {
  const [{ core, people, close }] = await openStaffedPcs('a')
  await core.execute({ type: 'removeStaffMember', staffMemberId: people.seller.staffMemberId })
  expect((await core.ownerReads.staffNames()).map(({ name }) => name)).toEqual([
    'Ama Mensah',
    'Kofi Boateng',
    'Yaw Asante',
  ])
  await close()
})

test('what stands on this PC alone is counted from where its chain is backed up', async () => {
  const { core, write, clock } = await open()
  for (let minute = 0; minute < 3; minute++) {
    clock.now += 60_000
    await write((_, add) => add('packLevelAdded', level))
  }
  expect(await core.unsent(1)).toEqual({ entries: 2, sales: 0, oldest: { sequence: 2, at: clock.now - 60_000 } })
  expect(await core.unsent('3')).toMatchObject({ entries: 3 })
  expect(await core.unsent(3)).toEqual({ entries: 0, sales: 0, oldest: null })
  expect(await core.unsentFlaggedAt()).toBeNull()
  await core.noteUnsentOverdue({ oldestSequence: 1, oldestAt: 0, entries: 3, sales: 0 })
  expect(await core.unsentFlaggedAt()).toBe(4)
})

test.each([
  [{ change: 'drift', source: 'own', by: 1.5 }, false],
  [{ change: 'drift', source: 'hub', by: 60_000, followed: false }, false],
  [{ change: 'drift', source: 'own', by: 60_000, followed: true }, false],
  [{ change: 'drift', source: 'hub', by: 60_000, followed: true }, true],
  [{ change: 'setBack', source: 'own', by: -150_000 }, true],
])('the clock change %o is recorded: %s', async (change, recorded) => {
  const { core } = await open()
  const noting = core.noteClockChange(change as never)
  if (!recorded) await expect(noting).rejects.toMatchObject({ code: 'invalidSetting' })
  else await noting
  expect((await core.query({ type: 'entries' })).map(entry => entry.payload)).toEqual(recorded ? [change] : [])
})
