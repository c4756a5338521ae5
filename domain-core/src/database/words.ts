import { type RawBuilder, sql } from 'kysely'
import { PATTERN_TEXT_MAX } from '../vocabulary/paging.ts'
import { byBytes, type Dialect, dialectOf } from './dialect.ts'
import { type Table, table, text } from './table.ts'
import type { Db } from './tables.ts'

/** A row for each search word of a product's name and strength. */
export const wordTable = <const N extends string>(name: N) =>
  table(name, { product_id: text, word: text }, ['word', 'product_id'])

/**
 * The products that have, for each of the words, one that begins with it. What a person typed must be cut into words as the
 * products' names are. There must be at least one word.
 */
export const matchingIds = (db: Db, words: 'catalogue_words' | 'product_words', [first = '', ...others]: string[]) => {
  // Put together by the database, so that a prepared query can bind the word.
  const held = byBytes(db, sql.ref('word'))
  const beginningWith = (word: string) =>
    db
      .selectFrom(words)
      .select('product_id')
      .where(held, '>=', word)
      .where(held, '<', sql<string>`cast(${word} as text) || ${'\uffff'}`)
  return others.reduce((ids, word) => ids.intersect(beginningWith(word)), beginningWith(first))
}

/**
 * Finds rows by any three letters of a column. On SQLite only.
 *
 * Rows join the index in batches: one by one, each would cost the sale that adds it several pages. So a search also looks
 * through the few rows of the last batch. The index isn't changed when a row is.
 */
export interface WordIndex {
  readonly name: string
  readonly of: Table
  readonly column: string
}

const SHORTEST_INDEXED = 3

export const isIndexedWord = (word: string): boolean => [...word].length >= SHORTEST_INDEXED

const BATCH = 64

export const wordIndexDdl = ({ name, of, column }: WordIndex, dialect: Dialect): string[] =>
  dialect === 'postgres'
    ? []
    : [
        `create virtual table if not exists "${name}" using fts5 ("${column}", content='${of.name}', columnsize=0, tokenize='trigram')`,
        `create trigger if not exists "${name}_add" after insert on "${of.name}" when new.rowid % ${BATCH} = 0 begin
          insert into "${name}" (rowid, "${column}") select rowid, "${column}" from "${of.name}"
            where rowid > new.rowid - ${BATCH} and rowid <= new.rowid; end`,
      ]

export const dropWordIndex = async (db: Db, name: string): Promise<void> => {
  if (dialectOf(db) === 'postgres') return
  await sql`drop table if exists ${sql.table(name)}`.execute(db)
  await sql`drop trigger if exists ${sql.id(`${name}_add`)}`.execute(db)
}

/** Fills an empty index with all full batches. */
export const fillWordIndex = async (db: Db, { name, of, column }: WordIndex): Promise<void> => {
  if (dialectOf(db) === 'postgres') return
  await sql`insert into ${sql.table(name)} (rowid, ${sql.ref(column)})
    select rowid, ${sql.ref(column)} from ${sql.table(of.name)} where rowid <= ${lastIndexed(of)}`.execute(db)
}

const lastIndexed = (of: Table) =>
  sql`(select max(rowid) / ${sql.lit(BATCH)} * ${sql.lit(BATCH)} from ${sql.table(of.name)})`

const matching = ({ name }: WordIndex, word: string) =>
  sql`select rowid from ${sql.table(name)}
    where ${sql.ref(name)} match ${`"${word.slice(0, PATTERN_TEXT_MAX).replaceAll('"', '""')}"`}`

/** Whether a row may hold the word. The caller also checks the row itself. */
export const mayHoldWord = (db: Db, index: WordIndex, word: string): RawBuilder<boolean> =>
  dialectOf(db) === 'postgres'
    ? sql`true`
    : sql`rowid in (${matching(index, word)}
        union all select rowid from ${sql.table(index.of.name)} where rowid > ${lastIndexed(index.of)})`
