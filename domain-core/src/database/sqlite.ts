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
 * Keeps the records in SQLite, over one connection.
 *
 * Whoever wants the connection waits in line for it: a transaction has it from its begin to its end, and other reads wait
 * until then. Statements are prepared once and kept.
 */
export interface SqliteStatement {
  readonly reader: boolean
  /** Its rows are being read one by one. */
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

/** Keeps the connection's prepared statements by their text, and drops the one that wasn't used for longest. */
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

/** The same connection, which also tells of each statement that fails, whoever asked for it. */
export const tellingFailures = (connection: SqliteConnection, failed: (error: unknown) => void): SqliteConnection => {
  const telling =
    <Given, Answer>(ask: (given: Given) => Answer) =>
    (given: Given): Answer => {
      try {
        return ask(given)
      } catch (error) {
        failed(error)
        throw error
      }
    }
  return {
    get inTransaction() {
      return connection.inTransaction
    },
    prepare: telling(sql => {
      const statement = connection.prepare(sql)
      return {
        reader: statement.reader,
        get busy() {
          return statement.busy
        },
        all: telling(parameters => statement.all(parameters)),
        get: telling(parameters => statement.get(parameters)),
        run: telling(parameters => statement.run(parameters)),
      }
    }),
    close: () => connection.close(),
  }
}

/** Gives a prepared query the connection that its `db` stands for. */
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
    // A cursor would keep the connection while its reader waits. Long reads go part by part, by their key.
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
      // After a full disk or a failed read SQLite has ended the transaction itself.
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
