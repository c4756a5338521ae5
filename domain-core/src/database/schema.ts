import { sql } from 'kysely'
import { catalogueProducts } from '../catalogue/master-catalogue/master-catalogue.ts'
import { dialectOf, tableColumns } from './dialect.ts'
import { ddlOf, type Table } from './table.ts'
import { catalogueRelations, type Db, keptTables, logTables, projectionTables } from './tables.ts'
import { fillWordIndex, type WordIndex, wordIndexDdl } from './words.ts'

/**
 * Makes what is missing of the database, and changes nothing that is there: a projection table of another shape is
 * dropped and made again by a rebuild, and all other tables keep their shape for good.
 */
export const createLog = (db: Db): Promise<void> => create(db, logTables)

export const createCatalogue = async (db: Db, { provided }: { provided: boolean }): Promise<void> => {
  await create(db, keptTables)
  await (provided ? checkProvidedCatalogue(db) : createCatalogueRelations(db))
}

export const createCatalogueRelations = async (db: Db): Promise<void> => {
  await create(db, catalogueRelations)
  // Databases made before products had kinds.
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

export const createProjections = (db: Db): Promise<void> => create(db, projectionTables)

/** For a replay: a word index filled row by row takes longer than the rows, and hardly any time once all are there. */
export const createUnindexedProjections = (db: Db): Promise<void> =>
  create(
    db,
    projectionTables.filter(made => !('of' in made)),
  )

export const createFilledWordIndexes = async (db: Db): Promise<void> => {
  await createProjections(db)
  for (const made of projectionTables) if ('of' in made) await fillWordIndex(db, made)
}

export const dropProjections = async (db: Db): Promise<void> => {
  for (const { name } of projectionTables) await sql`drop table if exists ${sql.table(name)}`.execute(db)
}

/** In one transaction: a new database would otherwise wait for the disk after every table. */
const create = async (db: Db, made: readonly (Table | WordIndex)[]): Promise<void> => {
  if (!db.isTransaction) return db.transaction().execute(trx => create(trx, made))
  const dialect = dialectOf(db)
  for (const one of made) {
    const statements = 'of' in one ? wordIndexDdl(one, dialect) : ddlOf(one, dialect)
    for (const statement of statements) await sql.raw(statement).execute(db)
  }
}
