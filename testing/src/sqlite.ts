import { type Db, reusingStatements, type SqliteConnection, sqliteDialect } from '@corvessa/domain-core'
import Database from 'better-sqlite3-multiple-ciphers'
import { Kysely } from 'kysely'

/** An empty database in memory, or the one in the file. */
export const openSqlite = (file = ':memory:'): Db =>
  new Kysely({ dialect: sqliteDialect(reusingStatements(new Database(file))) })

/** An empty database in memory that counts its work: every statement run and every row read. */
export const openCountedSqlite = () => {
  const connection = reusingStatements(new Database(':memory:'))
  let work = 0
  const counted: SqliteConnection = {
    get inTransaction() {
      return connection.inTransaction
    },
    prepare: sql => {
      const statement = connection.prepare(sql)
      const run = <T>(done: T, rows = 0): T => {
        work += 1 + rows
        return done
      }
      return {
        reader: statement.reader,
        get busy() {
          return statement.busy
        },
        all: parameters => {
          const rows = statement.all(parameters)
          return run(rows, rows.length)
        },
        get: parameters => run(statement.get(parameters)),
        run: parameters => run(statement.run(parameters)),
      }
    },
    close: () => connection.close(),
  }
  const db: Db = new Kysely({ dialect: sqliteDialect(counted) })
  return { db, work: () => work }
}
