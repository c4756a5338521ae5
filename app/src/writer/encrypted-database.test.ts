import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { reusingStatements } from '@corvessa/domain-core'
import SqliteFile from 'better-sqlite3-multiple-ciphers'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { copyWhenQuiet } from './quiet-copying.ts'

const key = 'ab'.repeat(32)
let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'records-'))
  file = join(folder, 'pharmacy.db')
})
afterEach(() => rmSync(folder, { recursive: true }))

const recordSale = () => {
  const database = openEncryptedDatabase(file, key)
  database.exec("create table if not exists sales (item text); insert into sales values ('Paracetamol')")
  return database
}

test('what was recorded is there for the key alone', () => {
  recordSale().close()
  expect(readFileSync(file).includes('Paracetamol')).toBe(false)
  expect(() => openEncryptedDatabase(file, 'cd'.repeat(32))).toThrow(expect.objectContaining({ code: 'SQLITE_NOTADB' }))

  const database = openEncryptedDatabase(file, key)
  expect(database.prepare('select item from sales').pluck().all()).toEqual(['Paracetamol'])
  database.close()
})

const openFiles = '/proc/self/fd'

test.runIf(existsSync(openFiles))('a change that can be taken back leaves no readable copy on the disk', () => {
  const database = recordSale()
  database.exec(`with recursive n (i) as (select 1 union all select i + 1 from n where i < 20000)
    insert into sales select 'Paracetamol ' || i from n;
    begin; savepoint one; update sales set item = item || '!'`)
  const temporary = readdirSync(openFiles)
    .map(descriptor => join(openFiles, descriptor))
    .filter(path => existsSync(path) && readlinkSync(path).includes('etilqs'))
  expect(temporary.filter(path => readFileSync(path).includes('Paracetamol'))).toEqual([])
  database.exec('rollback')
  database.close()
})

test('every commit is flushed to the disk, also after a write and a restart', () => {
  recordSale().close()
  const database = recordSale()
  expect(database.pragma('synchronous', { simple: true })).toBe(2)
  expect(database.pragma('journal_mode', { simple: true })).toBe('wal')
  database.close()
})

test('what was recorded is copied into the database once it is quiet, and not while something is being recorded', () => {
  vi.useFakeTimers()
  const database = openEncryptedDatabase(file, key)
  copyWhenQuiet(database)
  const copied = () => statSync(file).size
  const before = copied()
  database.exec("create table sales (item text); insert into sales values ('Paracetamol')")
  vi.advanceTimersByTime(2000)
  database.exec("begin; insert into sales values ('Gauze')")
  vi.advanceTimersByTime(6000)
  expect(copied()).toBe(before)
  database.exec('commit')
  vi.advanceTimersByTime(4000)
  expect(copied()).toBeGreaterThan(before)
  database.close()
  vi.advanceTimersByTime(2000)
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('no other connection gets at the open file', () => {
  const database = recordSale()
  const other = new SqliteFile(file, { timeout: 0 })
  other.pragma(`hexkey = '${key}'`)
  expect(() => other.prepare('select * from sales').all()).toThrow(expect.objectContaining({ code: 'SQLITE_BUSY' }))
  other.close()
  database.close()
})

test.each([key.toUpperCase(), key.slice(1), `${key}a`, `${key.slice(1)}'`])('the key %j makes no file', badKey => {
  expect(() => openEncryptedDatabase(file, badKey)).toThrow('The database key must be 32 bytes of hex.')
  expect(existsSync(file)).toBe(false)
})

test('a statement is prepared once, has a twin while its rows are being read, and makes room when it was used longest ago', () => {
  const database = new SqliteFile(':memory:')
  const prepared: SqliteFile.Statement[] = []
  const { prepare } = reusingStatements(
    {
      inTransaction: false,
      close: () => {},
      prepare: sql => {
        const statement = database.prepare(sql)
        prepared.push(statement)
        return statement
      },
    },
    2,
  )
  const madeFor = (sql: string) => {
    const before = prepared.length
    prepare(sql)
    return prepared.length - before
  }
  expect(['select 1', 'select 1', 'select  1'].map(madeFor)).toEqual([1, 0, 1])

  const rows = prepared[0]!.iterate()
  rows.next()
  expect(madeFor('select 1')).toBe(1)
  rows.return?.()
  expect(['select 1', 'select 2', 'select 1', 'select  1'].map(madeFor)).toEqual([0, 1, 0, 1])
  database.close()
})
