import { openPostgres, openSqlite } from '@corvessa/testing'
import { sql } from 'kysely'
import { expect, test } from 'vitest'
import { type Dialect, dialectOf, tableColumns } from './dialect.ts'
import { createCatalogue, createCatalogueRelations, createLog, createProjections, dropProjections } from './schema.ts'
import { indexesOn, type Table } from './table.ts'
import { type Db, keptTables, logTables, projectionTables } from './tables.ts'
import type { WordIndex } from './words.ts'

const createAll = async (db: Db) => {
  await createLog(db)
  await createCatalogue(db, { provided: false })
  await createProjections(db)
}

const made = async (db: Db) => {
  const { rows } =
    dialectOf(db) === 'postgres'
      ? await sql<{ type: string; name: string }>`
          select 'table' as type, tablename as name from pg_tables where schemaname = 'public'
          union all select 'index', indexname from pg_indexes where schemaname = 'public'
            and indexname not in (select conname from pg_constraint)`.execute(db)
      : await sql<{ type: string; name: string }>`
          select type, name from sqlite_schema where sql is not null and name not glob '*_words_*'`.execute(db)
  const named = (type: string) => rows.filter(row => row.type === type).map(({ name }) => name)
  return { tables: named('table'), indexes: named('index') }
}

const namesOf = (relations: readonly (Table | WordIndex)[], dialect: Dialect) => {
  const tables = relations.filter(relation => 'columns' in relation)
  return {
    tables: tables.map(({ name }) => name),
    indexes: tables.flatMap(table => indexesOn(table, dialect).map(({ name }) => name)),
  }
}

test.each([
  ['SQLite', openSqlite],
  ['PostgreSQL', openPostgres],
])('%s gets every table and index, and opens again with its rows', async (_name, open) => {
  const db = await open()
  await createAll(db)
  const dialect = dialectOf(db)
  const kept = namesOf([...logTables, ...keptTables], dialect)
  const all = namesOf([...logTables, ...keptTables, ...projectionTables], dialect)
  const there = await made(db)
  expect(there.tables).toEqual(expect.arrayContaining(all.tables))
  expect(there.indexes).toEqual(expect.arrayContaining(all.indexes))

  await db.insertInto('core_meta').values({ key: 'deviceId', value: 'a' }).execute()
  await createAll(db)
  expect(await db.selectFrom('core_meta').selectAll().execute()).toEqual([{ key: 'deviceId', value: 'a' }])

  await db.transaction().execute(dropProjections)
  const left = await made(db)
  expect(left.tables).toEqual(expect.arrayContaining(kept.tables))
  expect(left.indexes).toEqual(expect.arrayContaining(kept.indexes))
  const dropped = namesOf(projectionTables, dialect)
  expect(
    [...left.tables, ...left.indexes].filter(name => [...dropped.tables, ...dropped.indexes].includes(name)),
  ).toEqual([])
  await db.destroy()
})

test('a catalogue from before products had kinds gains them and keeps its products', async () => {
  const db = openSqlite()
  await createCatalogueRelations(db)
  await sql`alter table catalogue_products drop column kind`.execute(db)
  await sql`insert into catalogue_products (id, name, base_unit, pack_levels, controlled, precursor)
    values ('p', 'Paracetamol', 'tablet', '[]', 0, 0)`.execute(db)
  await createCatalogueRelations(db)
  expect(await db.selectFrom('catalogue_products').select(['name', 'kind']).execute()).toEqual([
    { name: 'Paracetamol', kind: null },
  ])
})

test('a catalogue that the host provides must be there with every column, and gets no other', async () => {
  const db = openSqlite()
  await sql`create table catalogue_products as select * from (select 1 as id) where false`.execute(db)
  const open = () => createCatalogue(db, { provided: true })
  await expect(open()).rejects.toThrow('and catalogue_products is not there with name, strength, form, base_unit, ')

  await sql`drop table catalogue_products`.execute(db)
  await createCatalogueRelations(db)
  await sql`drop table catalogue_barcodes`.execute(db)
  await expect(open()).rejects.toThrow(
    "The host provides this core's Master Catalogue, and catalogue_barcodes is not there with gtin, product_id, pack_level.",
  )
  expect(await tableColumns(db, 'catalogue_barcodes')).toEqual([])

  await sql`create table catalogue_barcodes (gtin text, product_id text, pack_level text, since text)`.execute(db)
  await open()
})
