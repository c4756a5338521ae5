import { sql } from 'kysely'
import { catalogueProducts } from '../catalogue/master-catalogue/master-catalogue.ts'
import { dialectOf, tableColumns } from './dialect.ts'
import { isAwaitedLock } from './failure.ts'
import { inTransaction } from './in-transaction.ts'
import { noteChanges } from './noted-changes.ts'
import { LOCKED_FIRST } from './one-moment.ts'
import { underSavepoint } from './savepoint.ts'
import { ddlOf, indexDdl, indexesOn, type Table } from './table.ts'
import { catalogueRelations, type Db, keptTables, logTables, projectionTables, type Transaction } from './tables.ts'
import { dropWordIndex, fillWordIndex, type WordIndex, wordIndexDdl } from './words.ts'

/**
 * Makes the tables that are missing, and changes none that is there. A projection table of another shape is dropped and made
 * anew by a rebuild; all other tables keep their shape for good.
 */
export const createLog = (db: Db): Promise<void> => create(db, logTables)

export const createCatalogue = async (db: Db, { provided }: { provided: boolean }): Promise<void> => {
  await create(db, keptTables)
  await (provided ? checkProvidedCatalogue(db) : createCatalogueRelations(db))
}

export const createCatalogueRelations = async (db: Db): Promise<void> => {
  await create(db, catalogueRelations)
  // In databases of the time before products had kinds.
  const { name, columns } = catalogueProducts
  if (!(await tableColumns(db, name)).includes('kind')) {
    await sql`alter table ${sql.table(name)} add column "kind" ${sql.raw(columns.kind.sql)}`.execute(db)
  }
}

const checkProvidedCatalogue = async (db: Db): Promise<void> => {
  for (const { name, columns } of catalogueRelations) {
    const there = await tableColumns(db, name)
    const missing = Object.keys(columns).filter(column => !there.includes(column))
    if (missing.length > 0) {
      throw new Error(
        `The host provides this core's Master Catalogue, and ${name} is not there with ${missing.join(', ')}.`,
      )
    }
  }
}

export const createProjections = async (db: Db): Promise<void> => {
  await create(db, projectionTables)
  await noteChanges(db)
}

/**
 * For filling all tables: the word indexes are made at the end, since filling them row by row takes longer than the rows.
 */
export const createUnindexedProjections = (db: Db): Promise<void> =>
  create(
    db,
    projectionTables.filter(made => !('of' in made)),
  )

export const createFilledWordIndexes = async (db: Db): Promise<void> => {
  await createProjections(db)
  for (const made of projectionTables) if ('of' in made) await fillWordIndex(db, made)
}

/** After years of trade this takes seconds. `dropped` is told which part of the tables is gone, from 0 to 1. */
export const dropProjections = async (
  trx: Transaction,
  dropped: (part: number) => Promise<void> | void = () => {},
): Promise<void> => {
  if (dialectOf(trx) === 'postgres') await lockOutReaders(trx)
  for (const [at, { name }] of projectionTables.entries()) {
    await sql`drop table if exists ${sql.table(name)}`.execute(trx)
    await dropped((at + 1) / projectionTables.length)
  }
}

/**
 * On PostgreSQL others may be reading. One that has read a late table and wants an early one would wait for the drop, and
 * the drop for it. So all tables are locked at once; if one can't be had, all are let go for a moment.
 */
const lockOutReaders = async (trx: Transaction): Promise<void> => {
  const { rows } = await sql<{ name: string }>`
    select tablename as name from pg_tables where schemaname = current_schema()`.execute(trx)
  const there = new Set(rows.map(({ name }) => name))
  const tables = [LOCKED_FIRST, ...projectionTables.map(({ name }) => name)].filter(name => there.has(name))
  if (tables.length === 0) return
  const lock = async () => {
    await sql`set local lock_timeout = '50ms'`.execute(trx)
    await sql`lock table ${sql.join(tables.map(name => sql.table(name)))} in access exclusive mode`.execute(trx)
    await sql`set local lock_timeout to default`.execute(trx)
  }
  for (let locked = false; !locked; ) {
    try {
      await underSavepoint(trx, 'lock', lock)
      locked = true
    } catch (error) {
      if (!isAwaitedLock(error)) throw error
    }
  }
}

/** The statement that makes each index of the projections, by the index's name. */
export type MadeIndexes = Readonly<Record<string, string>>

export const projectionIndexes = (db: Db): MadeIndexes => {
  const dialect = dialectOf(db)
  return Object.fromEntries(
    projectionTables.flatMap(made =>
      'of' in made
        ? [[made.name, wordIndexDdl(made, dialect).join(';')]]
        : indexesOn(made, dialect).map(one => [one.name, indexDdl(made, one)]),
    ),
  )
}

/**
 * Makes indexes that are missing, and makes those anew that an earlier version of the program made differently. The tables
 * keep their rows.
 */
export const renewIndexes = async (trx: Transaction, made: MadeIndexes): Promise<void> => {
  const wanted = projectionIndexes(trx)
  const isOutdated = (name: string) => made[name] !== wanted[name]
  const wordIndexes = projectionTables.filter(one => 'of' in one)
  for (const name of Object.keys({ ...made, ...wanted }).filter(isOutdated)) {
    const searchesWords = wordIndexes.some(one => one.name === name) || made[name]?.startsWith('create virtual table')
    if (searchesWords) await dropWordIndex(trx, name)
    else await sql`drop index if exists ${sql.id(name)}`.execute(trx)
  }
  await createProjections(trx)
  for (const one of wordIndexes) if (isOutdated(one.name)) await fillWordIndex(trx, one)
}

/** In one transaction: otherwise a new database would wait for the disk after each table. */
const create = (db: Db, made: readonly (Table | WordIndex)[]): Promise<void> =>
  inTransaction(db, async trx => {
    const dialect = dialectOf(trx)
    for (const one of made) {
      const statements = 'of' in one ? wordIndexDdl(one, dialect) : ddlOf(one, dialect)
      for (const statement of statements) await sql.raw(statement).execute(trx)
    }
  })
