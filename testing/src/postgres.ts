import type { Db } from '@corvessa/domain-core'
import { PGlite, types } from '@electric-sql/pglite'
import { Kysely, PostgresDialect, type PostgresPool, type PostgresQueryResult } from 'kysely'

/** An empty PostgreSQL database in memory. */
export const openPostgres = (): Db => new Kysely({ dialect: new PostgresDialect({ pool: poolOfOne() }) })

/** Counts and sums come in PostgreSQL's widest numbers, of which it hands on some as text. */
const parsers = { [types.INT8]: Number, [types.NUMERIC]: Number }

const COMMANDS = ['INSERT', 'UPDATE', 'DELETE', 'COMMIT', 'ROLLBACK'] as const

/** The database runs inside this process and has one session: whoever wants it waits for its turn. */
const poolOfOne = (): PostgresPool => {
  const postgres = new PGlite({ parsers })
  let free = Promise.resolve()

  function query<R>(sql: string, parameters: readonly unknown[]): Promise<PostgresQueryResult<R>>
  function query(cursor: object): never
  async function query(sql: string | object, parameters: readonly unknown[] = []) {
    if (typeof sql !== 'string') throw new Error('Read long lists in runs by their key.')
    const { rows, command, affectedRows = 0 } = await postgres.query(sql, [...parameters])
    return { rows, rowCount: affectedRows, command: COMMANDS.find(known => known === command) ?? 'SELECT' }
  }

  return {
    options: {},
    connect: async () => {
      const turn = free
      const { promise, resolve } = Promise.withResolvers<void>()
      free = promise
      await turn
      return { query, release: () => resolve() }
    },
    end: () => postgres.close(),
  }
}
