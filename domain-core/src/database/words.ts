import { type RawBuilder, sql } from 'kysely'
import { likePattern, PATTERN_TEXT_MAX } from '../vocabulary/paging.ts'
import { type Dialect, dialectOf, placeOf } from './dialect.ts'
import { type Table, table, text } from './table.ts'
import type { Db } from './tables.ts'

/** One row for each search word of a product's name and strength; a word's beginning is found as a range of its key. */
export const wordTable = <const N extends string>(name: N) =>
  table(name, { product_id: text, word: text }, ['word', 'product_id'])

/**
 * The products that have, for every one of the words, a word that begins with it. Those who search by what someone typed
 * cut it into words as the products' own names are cut. At least one word is given.
 */
export const matchingIds = (db: Db, words: 'catalogue_words' | 'product_words', [first = '', ...others]: string[]) => {
  // The end is put together by the database, so that a prepared query can bind the word.
  const beginningWith = (word: string) =>
    db
      .selectFrom(words)
      .select('product_id')
      .where('word', '>=', word)
      .where('word', '<', sql<string>`cast(${word} as text) || ${'\uffff'}`)
  return others.reduce((ids, word) => ids.intersect(beginningWith(word)), beginningWith(first))
}

/**
 * A word index finds rows by any three letters of one column. It exists on SQLite only and merely narrows a search:
 * whoever uses it applies the plain condition too, so rows that were changed or removed since do no harm.
 */
export interface WordIndex {
  readonly name: string
  readonly of: Table
  readonly column: string
}

export const SHORTEST_INDEXED = 3

export const isIndexedWord = (word: string): boolean => [...word].length >= SHORTEST_INDEXED

export const wordIndexDdl = ({ name, of, column }: WordIndex, dialect: Dialect): string[] =>
  dialect === 'postgres'
    ? []
    : [
        `create virtual table if not exists "${name}" using fts5 ("${column}", content='${of.name}', columnsize=0, tokenize='trigram')`,
        `create trigger if not exists "${name}_add" after insert on "${of.name}" begin
          insert into "${name}" (rowid, "${column}") values (new.rowid, new."${column}"); end`,
      ]

/** The places of the rows that hold the word, for tables that only gain rows: the index alone tells, and none is read. */
export const rowsHolding = (db: Db, { name, of, column }: WordIndex, word: string): RawBuilder<unknown> => {
  const onPostgres = dialectOf(db) === 'postgres'
  if (isIndexedWord(word) && !onPostgres) return sql`select rowid from ${sql.table(name)} where ${matches(name, word)}`
  const held = onPostgres ? sql`lower(${sql.ref(column)})` : sql.ref(column)
  return sql`select ${placeOf(db, of.name)} from ${sql.table(of.name)} where ${held} like ${likePattern('%', word)}`
}

const matches = (index: string, word: string) =>
  sql`${sql.ref(index)} match ${`"${word.slice(0, PATTERN_TEXT_MAX).replaceAll('"', '""')}"`}`

/** Whether a row of the index's table may hold the word. */
export const mayHoldWord = (db: Db, indexName: string, word: string): RawBuilder<boolean> =>
  dialectOf(db) === 'postgres'
    ? sql`true`
    : sql`rowid in (select rowid from ${sql.table(indexName)} where ${matches(indexName, word)})`
