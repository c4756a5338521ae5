import { openPostgres, openSqlite } from '@corvessa/testing'
import { expressionBuilder } from 'kysely'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { Db } from '../database/tables.ts'
import {
  countRows,
  keysetPage,
  keysetSelect,
  likePattern,
  numberKey,
  offsetPage,
  readKeyset,
  readOffset,
  textKey,
} from './paging.ts'

type Shelf = { shelf: { id: string; sold: number; search: string } }

const stocked = async (opened: Db) => {
  const db = opened.withTables<Shelf>()
  await db.schema
    .createTable('shelf')
    .addColumn('id', 'text')
    .addColumn('sold', 'integer')
    .addColumn('search', 'text')
    .execute()
  const searches = [' zinc 50%', ' zinc 500', ' a_b', ' acb', ' back\\slash', ' half zinc']
  await db
    .insertInto('shelf')
    .values(searches.map((search, place) => ({ id: `p${place}`, sold: Math.floor(place / 3), search })))
    .execute()
  return db
}

const row = expressionBuilder<Shelf, 'shelf'>()
const bySold = (direction: 'asc' | 'desc') => ({
  direction,
  keys: [numberKey(row.ref('sold')), textKey(row.ref('id'))],
})

describe.each([
  ['SQLite', openSqlite],
  ['PostgreSQL', openPostgres],
])('on %s', (_name, open) => {
  let db: Awaited<ReturnType<typeof stocked>>
  beforeAll(async () => {
    db = await stocked(await open())
  })
  afterAll(() => db.destroy())

  test.each(['asc', 'desc'] as const)('pages in %s order neither skip nor repeat rows with equal keys', async order => {
    const shelf = db.selectFrom('shelf').selectAll()
    const total = await countRows(shelf.orderBy('id').limit(1))
    const read = async (after: string | null) => {
      const rows = await keysetSelect(shelf, bySold(order), after, 2).execute()
      const keysOf = ({ sold, id }: Shelf['shelf']) => [sold, id]
      return keysetPage(rows, 2, keysOf, ({ id }) => id, total)
    }
    const first = await read(null)
    const second = await read(first.next)
    const third = await read(second.next)
    const ids = ['p0', 'p1', 'p2', 'p3', 'p4', 'p5']
    expect([...first.rows, ...second.rows, ...third.rows]).toEqual(order === 'asc' ? ids : ids.reverse())
    expect([third.next, third.total]).toEqual([null, 6])
  })

  test('what someone typed is found as it stands', async () => {
    const found = async (before: string, text: string) => {
      const like = db.selectFrom('shelf').select('id').where('search', 'like', likePattern(before, text)).orderBy('id')
      return (await like.execute()).map(({ id }) => id)
    }
    expect(await found('% ', '50%')).toEqual(['p0'])
    expect(await found('% ', 'zinc')).toEqual(['p0', 'p1', 'p5'])
    expect(await found('%', 'a_b')).toEqual(['p2'])
    expect(await found('%', 'k\\s')).toEqual(['p4'])
    expect(await found('', ' zinc')).toEqual(['p0', 'p1'])
    expect(await found('%', 'x'.repeat(60_000))).toEqual([])
  })
})

test('another page follows only when one row more was read', () => {
  const read = (count: number) => offsetPage(Array(count).fill('row'), 100, 50, 400)
  expect([read(51).next, read(51).rows.length, read(50).next]).toEqual(['150', 50, null])
})

const notAPage = expect.objectContaining({ code: 'invalidFilter', message: "That isn't a page of this list." })

test('cursors that no page gave out are refused', () => {
  expect([readOffset('20'), readOffset(''), readOffset(null), readOffset(undefined)]).toEqual([20, 0, 0, 0])
  for (const after of ['abc', '-1', '1.5', 10]) expect(() => readOffset(after)).toThrow(notAPage)

  expect(readKeyset('[7,"p1"]', bySold('asc'))).toEqual([7, 'p1'])
  for (const after of ['[7]', '["7","p1"]', '[7,1]', '[1e400,"p1"]', '{"length":2}', 'null', '[', 7]) {
    expect(() => readKeyset(after, bySold('asc'))).toThrow(notAPage)
  }
})
