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
 * Keeps the records in PostgreSQL, over a pool of connections that the host has.
 *
 * The core is written for one connection, for which everything waits in line. So here a transaction that may write waits
 * until the one before has ended, also one of another program. Only reads go on side by side. `PostgresPool` is what is
 * needed of a `pg.Pool`. Numbers come as numbers, whatever parsers the host has set.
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
  /** The name under which the connection keeps the statement. */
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

/**
 * Tells that the core runs on this dialect, and not on another one for PostgreSQL, where transactions don't wait in line.
 */
export class PoolAdapter extends PostgresAdapter {}

/** A query whose text never changes: each connection plans it once. */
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

/** The parsers of all types that the core reads besides texts. Counts and sums come in the widest types. */
const PARSERS = new Map<number, (value: string) => unknown>([
  [16, value => value === 't'],
  ...[20, 21, 23, 700, 701, 1700].map((oid): [number, (value: string) => unknown] => [oid, Number]),
])
const types: PostgresQuery['types'] = { getTypeParser: oid => PARSERS.get(oid) ?? (value => value) }

/**
 * Read committed, so that after waiting for the lock it sees what the transaction before has written. The lock belongs to
 * the schema, since one database may hold several pharmacies.
 */
const BEGIN_WRITING = `begin isolation level read committed;
  select pg_advisory_xact_lock(20260901, current_schema()::regnamespace::oid::int)`
const BEGIN_READING = 'begin isolation level repeatable read read only'

const driverOf = (pool: PostgresPool): Driver => {
  const held = new WeakMap<PostgresClient, Connection>()
  // The pool has dropped the connection by then. Without a listener Node.js would end the host's whole process.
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
      // PostgreSQL answers a commit with "ROLLBACK" when an earlier failure was passed over: nothing was written.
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
    // The pool doesn't listen to a connection that is in use.
    client.on('error', () => {
      this.#lost = true
    })
  }

  async executeQuery<R>(query: CompiledQuery): Promise<QueryResult<R>> {
    const asked = { text: query.sql, values: query.parameters.map(storable), types }
    const answer = await this.#ask(isKept(query) ? { ...asked, name: query.keptAs } : asked)
    return { rows: answer.rows as R[], numAffectedRows: BigInt(answer.rowCount ?? 0) }
  }

  // A cursor would keep the connection while its reader waits. Long reads go part by part, by their key.
  streamQuery(): never {
    throw new Error('Read long lists in runs by their key.')
  }

  say(text: string): Promise<PostgresAnswer> {
    return this.#ask({ text, types })
  }

  async rollBack(): Promise<void> {
    // Its own failure is passed over, so that the first one is told. PostgreSQL itself takes back what a lost connection had
    // begun.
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

/** Other failures end the connection: those without a code of PostgreSQL's, and those with a code that ends the session. */
const isAboutTheQuery = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  /^[0-9A-Z]{5}$/.test(String(error.code)) &&
  !('severity' in error && ['FATAL', 'PANIC'].includes(String(error.severity)))

/** PostgreSQL can't hold the character zero. Nothing that is recorded has one, nor the sign that takes its place here. */
const storable = (value: unknown): unknown =>
  typeof value === 'string' && value.includes('\0') ? value.replaceAll('\0', '\u{10ffff}') : value
