import { type Db, reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import Database from 'better-sqlite3-multiple-ciphers'
import { Kysely } from 'kysely'

/** An empty database in memory, or the one in the file. */
export const openSqlite = (file = ':memory:'): Db =>
  new Kysely({ dialect: sqliteDialect(reusingStatements(new Database(file))) })
