import type { SqliteConnection, SqliteStatement } from '@corvessa/domain-core'

/**
 * A connection on which thousands of commands cost a single commit, to make years of trading in minutes. A command that
 * is refused meanwhile takes back all of them.
 */
export const joiningTransactions = (connection: SqliteConnection) => {
  let joined = false
  const nothing: SqliteStatement = {
    reader: false,
    busy: false,
    all: () => [],
    get: () => null,
    run: () => ({ changes: 0 }),
  }
  const joining: SqliteConnection = {
    get inTransaction() {
      return connection.inTransaction
    },
    prepare: sql => (joined && (sql === 'begin' || sql === 'commit') ? nothing : connection.prepare(sql)),
    close: () => connection.close(),
  }
  return {
    connection: joining,
    asOne: async (work: () => Promise<unknown>): Promise<void> => {
      connection.prepare('begin').run([])
      joined = true
      try {
        await work()
      } finally {
        joined = false
        if (connection.inTransaction) connection.prepare('commit').run([])
      }
    },
  }
}
