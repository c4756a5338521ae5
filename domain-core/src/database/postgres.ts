import {
  type CompiledQuery,
  type DatabaseConnection,
  type Dialect,
  type Driver,
  PostgresAdapter,
  PostgresIntrospector,
  PostgresQueryCompiler,
  type QueryResult,
  type TransactionSettings,
} from 'kysely'

/**
 * The query builder over a pool of connections to PostgreSQL, for a host that keeps the records there.
 *
 * The core is written for one connection on which everything waits its turn. Here whoever may write waits for whoever
 * writes, from before the first row is read to the commit, also across programs; only reads go on side by side.
 * What fits a `pg.Pool` fits here. Whatever the host does with its numbers, the core gets them as numbers.
 */
export interface PostgresPool {
  connect(): Promise<PostgresClient>
  on(event: 'error', listener: (error: Error) => void): unknown
  end(): Promise<void>
}

export interface PostgresClient {
  query(asked: PostgresQuery): Promise<PostgresAnswer>
  on(event: 'error', listener: (error: Error) => void): unknown
  release(destroy?: boolean): void
}

export interface PostgresQuery {
  /** The connection keeps the statement under it. */
  name?: string
  text: string
  values?: unknown[]
  types: { getTypeParser(oid: number): (value: string) => unknown }
}

interface PostgresAnswer {
  command: string
  rowCount: number | null
  rows: unknown[]
}

/** Tells the core's dialect from others, which have no such turns. */
export class PoolAdapter extends PostgresAdapter {}

/** A query of a fixed text, which a connection plans once. */
export interface KeptQuery<R> extends CompiledQuery<R> {
  readonly keptAs: string
}

const isKept = (query: CompiledQuery): query is KeptQuery<unknown> => 'keptAs' in query

export const postgresDialect = (pool: PostgresPool): Dialect => {
  const adapter = new PoolAdapter()
  return {
    createAdapter: () => adapter,
    createDriver: () => driverOf(pool),
    createIntrospector: db => new PostgresIntrospector(db),
    createQueryCompiler: () => new PostgresQueryCompiler(),
  }
}

/** The types of all that the core reads besides texts. Counts and sums come in the widest. */
const PARSERS = new Map<number, (value: string) => unknown>([
  [16, value => value === 't'],
  ...[20, 21, 23, 700, 701, 1700].map((oid): [number, (value: string) => unknown] => [oid, Number]),
])
const types: PostgresQuery['types'] = { getTypeParser: oid => PARSERS.get(oid) ?? (value => value) }

/**
 * At read committed, so that what is read after the wait is what the one before has written. The lock is the schema's, since
 * one database may hold several pharmacies.
 */
const BEGIN_WRITING = `begin isolation level read committed;
  select pg_advisory_xact_lock(20260901, current_schema()::regnamespace::oid::int)`
const BEGIN_READING = 'begin isolation level repeatable read read only'

const driverOf = (pool: PostgresPool): Driver => {
  const held = new WeakMap<PostgresClient, Connection>()
  // The pool has dropped the connection already. With nobody listening, Node.js would end the host's whole process.
  pool.on('error', () => {})
  return {
    init: async () => {},
    acquireConnection: async () => {
      const client = await pool.connect()
      const connection = held.get(client) ?? new Connection(client)
      held.set(client, connection)
      return connection
    },
    releaseConnection: async connection => (connection as Connection).release(),
    beginTransaction: async (connection, { accessMode }: TransactionSettings) =>
      void (await (connection as Connection).say(accessMode === 'read only' ? BEGIN_READING : BEGIN_WRITING)),
    commitTransaction: async connection => {
      const { command } = await (connection as Connection).say('commit')
      // So it answers where an earlier failure was passed over: nothing was written.
      if (command === 'ROLLBACK') throw new Error('The transaction had failed, and was taken back.')
    },
    rollbackTransaction: connection => (connection as Connection).rollBack(),
    destroy: () => pool.end(),
  }
}

class Connection implements DatabaseConnection {
  readonly #client: PostgresClient
  #lost = false

  constructor(client: PostgresClient) {
    this.#client = client
    // While it is in use, the pool does not listen to it either.
    client.on('error', () => {
      this.#lost = true
    })
  }

  async executeQuery<R>(query: CompiledQuery): Promise<QueryResult<R>> {
    const asked = { text: query.sql, values: query.parameters.map(storable), types }
    const answer = await this.#ask(isKept(query) ? { ...asked, name: query.keptAs } : asked)
    return { rows: answer.rows as R[], numAffectedRows: BigInt(answer.rowCount ?? 0) }
  }

  // A cursor would hold the connection while its reader waits: long reads go in runs by their key instead.
  streamQuery(): never {
    throw new Error('Read long lists in runs by their key.')
  }

  say(text: string): Promise<PostgresAnswer> {
    return this.#ask({ text, types })
  }

  async rollBack(): Promise<void> {
    // The first failure is the one to tell; the database takes back what a lost connection had begun.
    if (!this.#lost) await this.say('rollback').catch(() => {})
  }

  release(): void {
    this.#client.release(this.#lost)
  }

  async #ask(asked: PostgresQuery): Promise<PostgresAnswer> {
    try {
      return await this.#client.query(asked)
    } catch (error) {
      if (isAboutTheQuery(error) && !this.#lost) throw error
      this.#lost = true
      throw Object.assign(new Error('The connection to the database was lost.', { cause: error }), { code: '08006' })
    }
  }
}

/** What ends a connection has no code of the database's, or ends the session with it. */
const isAboutTheQuery = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  /^[0-9A-Z]{5}$/.test(String(error.code)) &&
  !('severity' in error && ['FATAL', 'PANIC'].includes(String(error.severity)))

/** PostgreSQL holds no zero characters. Nothing recorded has one, nor this one in its place. */
const storable = (value: unknown): unknown =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '\u{10ffff}') : value
