import { type Db, postgresDialect } from '@corvessa/domain-core'
import { Kysely } from 'kysely'
import pg from 'pg'
import { startPostgres } from './postgres-server.ts'

/** The server, one for all databases of a test file. */
let server: Promise<string> | undefined
let made = 0

/** A new and empty PostgreSQL database. Answers what opens connections to it, as each program has its own. */
export const makePostgres = async (options = ''): Promise<() => pg.Pool> => {
  server ??= startPostgres()
  const host = await server
  const at = (database: string) => ({ host, database, user: 'tests' })
  const client = new pg.Client(at('postgres'))
  await client.connect()
  const database = `pharmacy${++made}`
  await client.query(`create database ${database} ${options}`)
  await client.end()
  return () => new pg.Pool(at(database))
}

export const openPostgres = async (connect?: () => pg.Pool): Promise<Db> => {
  const pool = (connect ?? (await makePostgres()))()
  return new Kysely({ dialect: postgresDialect(pool) })
}
