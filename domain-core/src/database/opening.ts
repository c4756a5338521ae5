import { sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import { PoolAdapter } from './postgres.ts'
import type { Db } from './tables.ts'

/**
 * Runs the opening of the database. On PostgreSQL several programs may open it at once, an empty one too, so it is one
 * transaction, and they go one after another. SQLite has one program, and writes less in several steps.
 */
export const openWhole = async (db: Db, open: (db: Db) => Promise<void>): Promise<void> => {
  if (dialectOf(db) === 'sqlite') return open(db)
  await checkConnections(db)
  await db.transaction().execute(trx => open(trx))
}

/** A host's driver may give numbers as texts: then sequences would count 1, 11, 111. */
const checkConnections = async (db: Db): Promise<void> => {
  if (!(db.getExecutor().adapter instanceof PoolAdapter)) {
    throw new Error('On PostgreSQL the core needs its own dialect: give it a Kysely of postgresDialect(pool).')
  }
  const large = sql<{ large: unknown }>`select cast(${sql.lit(Number.MAX_SAFE_INTEGER)} as bigint) as large`
  const { rows } = await large.execute(db)
  if (rows[0]?.large !== Number.MAX_SAFE_INTEGER) {
    throw new Error('The database answers large numbers as something else: the core would record wrong ones.')
  }
}
