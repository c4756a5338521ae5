import { openSqlite } from '@corvessa/testing'
import { sql } from 'kysely'
import { expect, test } from 'vitest'
import { ddlOf, index, table, text } from './table.ts'
import { fillWordIndex, mayHoldWord, type WordIndex, wordIndexDdl } from './words.ts'

test('a word is found in every row, whether the index has got to it or not', async () => {
  const db = openSqlite()
  const notes = table('notes', { id: text, said: text }, ['id'], { indexes: [index('notes_said', ['said'])] })
  const words = { name: 'note_words', of: notes, column: 'said' } as const satisfies WordIndex
  const make = async (statements: readonly string[]) => {
    for (const statement of statements) await sql.raw(statement).execute(db)
  }
  const add = async (ids: readonly number[]) => {
    for (const id of ids) {
      await sql`insert into notes (id, said) values (${id}, ${`${id % 5 === 0 ? 'taxi "home"' : 'lunch'} ${id}`})`.execute(
        db,
      )
    }
  }
  const count = async (rows: typeof found) => (await rows.execute(db)).rows.length
  const found = sql`select id from notes where ${mayHoldWord(db, words, 'i "h')} and said like '%i "h%'`
  const narrowed = sql`select id from notes where ${mayHoldWord(db, words, 'taxi')} and said like 'taxi%'`
  const upTo = (last: number, first = 1) => Array.from({ length: last - first + 1 }, (_, at) => first + at)

  await make([...ddlOf(notes, 'sqlite'), ...wordIndexDdl(words, 'sqlite')])
  await add(upTo(60))
  expect([await count(found), await count(narrowed)]).toEqual([12, 12])
  await add(upTo(200, 61))
  expect([await count(found), await count(narrowed)]).toEqual([40, 40])

  // Where the last rows are gone, others take their places.
  await sql`delete from notes where cast(id as integer) > 185`.execute(db)
  await add(upTo(300, 201))
  expect(await count(narrowed)).toBe(57)

  await make(['drop table note_words', 'drop trigger note_words_add', ...wordIndexDdl(words, 'sqlite')])
  await fillWordIndex(db, words)
  await add(upTo(400, 301))
  expect([await count(found), await count(narrowed)]).toEqual([77, 77])
  await db.destroy()
})
