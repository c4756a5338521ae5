import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import {
  allDeeds,
  bring,
  chanceOf,
  compareRows,
  makePostgres,
  openForTrade,
  openPc,
  openPostgres,
  type PharmacyPc,
  passRefusal,
  projectedRows,
} from '@corvessa/testing'
import { Kysely, PostgresDialect, sql } from 'kysely'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type PostgresQuery, postgresDialect } from './postgres.ts'
import { catalogueRelations, type Db } from './tables.ts'

/** PCs that traded apart, and one that heard of both. */
let apart: [PharmacyPc, PharmacyPc]
let heard: PharmacyPc

beforeAll(async () => {
  apart = [await openPc('a'), await openPc('b')]
  await openForTrade(apart)
  for (let step = 0; step < 150; step++) {
    const pc = apart[step % 2]!
    pc.clock.now += 60_000
    const chance = chanceOf(step)
    await chance.pick(allDeeds)(pc, chance).catch(passRefusal)
  }
  heard = await openPc('c')
  for (const pc of apart) await bring(pc, heard)
})
afterAll(async () => {
  for (const pc of [...apart, heard]) await pc.close()
})

const level = { productId: 'p', packLevel: { name: 'box', baseUnits: 10 }, by: 'ama' }

const openTwice = async (): Promise<[PharmacyPc, PharmacyPc]> => {
  const connect = await makePostgres()
  const dbs = [await openPostgres(connect), await openPostgres(connect)] as const
  return Promise.all([openPc('c', { db: dbs[0] }), openPc('c', { db: dbs[1] })])
}

test('two programs on one database open it, receive and record at once, and hold what a PC holds', async () => {
  const [one, other] = await openTwice()
  await Promise.all([bring(apart[0], one), bring(apart[1], other), bring(apart[1], one)])
  compareRows('Heard at once, and one after another', await projectedRows(one), await projectedRows(heard))

  await Promise.all([one, other, one, other, one].map(pc => pc.write((_, add) => add('packLevelAdded', level))))
  expect(await other.core.log.heads()).toContainEqual(
    expect.objectContaining({ deviceId: one.core.device.id, sequence: 5 }),
  )
  await one.close()
  await other.close()
})

test('a connection that is cut fails what was under way, flags no entry for it, and leaves the program running', async () => {
  const pc = await openPc('c', { db: await openPostgres() })
  const count = () => pc.db.selectFrom('entries').select('id').execute()
  await sql`create function cut() returns trigger language plpgsql as
    'begin perform pg_terminate_backend(pg_backend_pid()); return new; end'`.execute(pc.db)
  await sql`create trigger cut after insert on sales execute function cut()`.execute(pc.db)
  await expect(bring(apart[0], pc, 10_000)).rejects.toMatchObject({ code: '08006' })
  expect(await count()).toEqual([])

  await sql`drop trigger cut on sales`.execute(pc.db)
  for (const from of apart) await bring(from, pc)
  compareRows('After a cut, and without', await projectedRows(pc), await projectedRows(heard))
  await pc.close()
})

test('what a failure that was passed over took back is not said to be written', async () => {
  const db = await openPostgres()
  const written = db.transaction().execute(trx => sql`select 1 / 0`.execute(trx).catch(() => {}))
  await expect(written).rejects.toThrow('The transaction had failed, and was taken back.')
  await db.destroy()
})

test('who reads during a rebuild sees all that was there before it', async () => {
  const [one, other] = await openTwice()
  for (const pc of apart) await bring(pc, one)
  const read = async () => {
    const { rows } = await other.core.ownerReads.activity({ limit: 500 })
    // Two tables at once, the one that is dropped later first.
    const sales = await other.db.selectFrom(['sales', 'roles']).select(['sales.id', 'name']).execute()
    return [rows, sales.length]
  }
  const before = await read()
  let rebuilding = true
  const rebuilt = one.core.rebuildProjections().finally(() => {
    rebuilding = false
  })
  const readers = Array.from({ length: 5 }, async () => {
    while (rebuilding) expect(await read()).toEqual(before)
  })
  await Promise.all([rebuilt, ...readers])
  await one.close()
  await other.close()
})

test('connections that would falsify the records are refused', async () => {
  const connectTo = await makePostgres()
  const open = (db: Db) => openPc('c', { db }).finally(() => db.destroy())
  await expect(open(new Kysely({ dialect: new PostgresDialect({ pool: connectTo() }) }))).rejects.toThrow(
    'On PostgreSQL the core needs its own dialect',
  )
  const pool = connectTo()
  // So do clients that know no types of a single query's.
  const connect = async () => {
    const client = await pool.connect()
    return Object.assign(Object.create(client), {
      query: ({ types: _, ...asked }: PostgresQuery) => client.query(asked),
    })
  }
  const dialect = postgresDialect({ connect, on: () => {}, end: () => pool.end() })
  await expect(open(new Kysely({ dialect }))).rejects.toThrow('answers large numbers as')
})

test("a catalogue that the host provides is compared by its bytes, whatever language the host's database sorts by", async () => {
  await heard.core.loadMasterCatalogue(ghanaCatalogueFixture)
  const db = await openPostgres(await makePostgres("template template0 locale_provider icu icu_locale 'en'"))
  for (const { name, columns } of catalogueRelations) {
    const typed = Object.entries(columns).map(([column, { sql }]) => `"${column}" ${sql}`)
    await sql.raw(`create table ${name} (${typed})`).execute(db)
    const rows = await heard.db.selectFrom(name).selectAll().execute()
    await db
      .insertInto(name)
      .values(rows as never)
      .execute()
  }
  const hosted = await openPc('c', { db, catalogue: 'provided' })
  for (const pc of apart) await bring(pc, hosted)
  const { products: listed } = ghanaCatalogueFixture
  const questions = [
    ...['é', 'e', 'Z', 'para 500'].flatMap(text => [
      { type: 'searchProducts', text } as const,
      { type: 'products', text, filter: 'all', sort: 'name' } as const,
    ]),
    ...listed.flatMap(({ barcodes }) => barcodes.map(({ gtin }) => ({ type: 'productByBarcode', gtin }) as const)),
    { type: 'productWords' } as const,
    { type: 'productGroups' } as const,
    { type: 'productGroupProducts', groupId: 'starter:painFever' } as const,
  ]
  for (const question of questions) {
    expect(await hosted.core.query(question), JSON.stringify(question)).toEqual(await heard.core.query(question))
  }
  await hosted.close()
})
