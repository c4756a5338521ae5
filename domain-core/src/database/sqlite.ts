import {
  CompiledQuery,
  type DatabaseConnection,
  type Dialect,
  type Driver,
  type QueryResult,
  SqliteAdapter,
  SqliteIntrospector,
  SqliteQueryCompiler,
} from 'kysely'

/**
 * The query builder over one SQLite connection.
 *
 * The driver is synchronous and the builder is not, so whoever wants the connection queues for it: a transaction
 * holds it from its begin to its end, and a read outside waits. Statements are prepared once and kept.
 */
export interface SqliteStatement {
  readonly reader: boolean
  /** Its rows are still being read one by one. */
  readonly busy: boolean
  all(parameters: readonly unknown[]): unknown[]
  get(parameters: readonly unknown[]): unknown
  run(parameters: readonly unknown[]): { changes: number }
}

export interface SqliteConnection {
  readonly inTransaction: boolean
  prepare(sql: string): SqliteStatement
  close(): void
}

const STATEMENTS_KEPT = 256

/** The connection with its prepared statements kept by their text, the least recently used dropped first. */
export const reusingStatements = (connection: SqliteConnection, kept = STATEMENTS_KEPT): SqliteConnection => {
  const statements = new Map<string, SqliteStatement>()
  return {
    get inTransaction() {
      return connection.inTransaction
    },
    prepare: sql => {
      const held = statements.get(sql)
      if (held?.busy) return connection.prepare(sql)
      const statement = held ?? connection.prepare(sql)
      statements.delete(sql)
      statements.set(sql, statement)
      if (statements.size > kept) {
        for (const oldest of statements.keys()) {
          statements.delete(oldest)
          break
        }
      }
      return statement
    },
    close: () => connection.close(),
  }
}

/** Tells a prepared query which connection its handle stands on. */
export class OneConnectionAdapter extends SqliteAdapter {
  readonly connection: SqliteConnection

  constructor(connection: SqliteConnection) {
    super()
    this.connection = connection
  }
}

export const sqliteDialect = (connection: SqliteConnection): Dialect => {
  const adapter = new OneConnectionAdapter(connection)
  return {
    createAdapter: () => adapter,
    createDriver: () => driverOf(connection),
    createIntrospector: db => new SqliteIntrospector(db),
    createQueryCompiler: () => new SqliteQueryCompiler(),
  }
}

const driverOf = (connection: SqliteConnection): Driver => {
  const turns = turnsInOrder()
  const only: DatabaseConnection = {
    executeQuery: async <R>({ sql, parameters }: CompiledQuery): Promise<QueryResult<R>> => {
      const statement = connection.prepare(sql)
      if (statement.reader) return { rows: statement.all(parameters) as R[] }
      return { rows: [], numAffectedRows: BigInt(statement.run(parameters).changes) }
    },
    // A cursor would hold the connection while its reader waits: long reads go in runs by their key instead.
    streamQuery: () => {
      throw new Error('Read long lists in runs by their key.')
    },
  }
  const say = (sql: string) => only.executeQuery(CompiledQuery.raw(sql))
  return {
    init: async () => {},
    acquireConnection: async () => {
      await turns.take()
      return only
    },
    releaseConnection: async () => turns.give(),
    beginTransaction: async () => void (await say('begin')),
    commitTransaction: async () => void (await say('commit')),
    rollbackTransaction: async () => {
      // A full disk or a failed read has already ended the transaction; the first failure is the one to tell.
      if (connection.inTransaction) await say('rollback')
    },
    destroy: async () => connection.close(),
  }
}

/** First come, first served. */
const turnsInOrder = () => {
  const waiting: (() => void)[] = []
  let taken = false
  return {
    take: (): Promise<void> => {
      if (taken) return new Promise(resolve => waiting.push(resolve))
      taken = true
      return Promise.resolve()
    },
    give: () => {
      const next = waiting.shift()
      if (next) next()
      else taken = false
    },
  }
}
