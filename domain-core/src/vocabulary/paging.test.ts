import SqliteFile from 'better-sqlite3-multiple-ciphers'
import { expressionBuilder, Kysely } from 'kysely'
import { expect, test } from 'vitest'
import { reusingStatements, sqliteDialect } from '../database/sqlite.ts'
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

interface Shelf {
  products: { id: string; sold: number; search: string }
}

const openShelf = async () => {
  const db = new Kysely<Shelf>({ dialect: sqliteDialect(reusingStatements(new SqliteFile(':memory:'))) })
  await db.schema
    .createTable('products')
    .addColumn('id', 'text')
    .addColumn('sold', 'integer')
    .addColumn('search', 'text')
    .execute()
  const searches = [' zinc 50%', ' zinc 500', ' a_b', ' acb', ' back\\slash', ' half zinc']
  await db
    .insertInto('products')
    .values(searches.map((search, place) => ({ id: `p${place}`, sold: Math.floor(place / 3), search })))
    .execute()
  return db
}

const row = expressionBuilder<Shelf, 'products'>()
const bySold = (direction: 'asc' | 'desc') => ({
  direction,
  keys: [numberKey(row.ref('sold')), textKey(row.ref('id'))],
})

test.each([
  ['asc', ['p0', 'p1', 'p2', 'p3', 'p4', 'p5']],
  ['desc', ['p5', 'p4', 'p3', 'p2', 'p1', 'p0']],
] as const)('pages in %sending order neither skip nor repeat rows with equal keys', async (direction, all) => {
  const db = await openShelf()
  const products = db.selectFrom('products').selectAll()
  const total = await countRows(products.orderBy('id').limit(1))
  const read = async (after: string | null) => {
    const rows = await keysetSelect(products, bySold(direction), after, 2).execute()
    return keysetPage(
      rows,
      2,
      ({ sold, id }) => [sold, id],
      ({ id }) => id,
      total,
    )
  }
  const first = await read(null)
  const second = await read(first.next)
  const third = await read(second.next)
  expect([...first.rows, ...second.rows, ...third.rows]).toEqual(all)
  expect([third.next, third.total]).toEqual([null, 6])
})

test.each([
  ['% ', '50%', ['p0']],
  ['% ', 'zinc', ['p0', 'p1', 'p5']],
  ['%', 'a_b', ['p2']],
  ['%', 'k\\s', ['p4']],
  ['', ' zinc', ['p0', 'p1']],
])('like %j and the text %j', async (before, text, found) => {
  const db = await openShelf()
  const rows = await db.selectFrom('products').select('id').where('search', 'like', likePattern(before, text)).execute()
  expect(rows.map(({ id }) => id)).toEqual(found)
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
