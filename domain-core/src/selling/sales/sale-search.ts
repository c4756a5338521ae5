/**
 * Finds sales by what someone types: a part of the receipt number or of the seller's name, the beginning of a word of the
 * credit account that it went on, and, where a list asks for it, a part of the name of what was sold.
 */
import { type Expression, type SqlBool, sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import type { Db } from '../../database/tables.ts'
import { isIndexedWord, mayHoldWord } from '../../database/words.ts'
import { optionalText, textWords, wordsToFind } from '../../vocabulary/lists.ts'
import { likePattern } from '../../vocabulary/paging.ts'
import { saleWords } from './sales.ts'

/** Whoever copies a receipt's number may leave its dash out, or type a blank for it. */
export const withReceiptDash = (typed: string): string =>
  typed.replaceAll(/\b([a-z]+)[\s\p{Pd}]*(?=\d{6,}\b)/giu, '$1-')

/** What someone typed to find sales or returns by. */
export const saleWordsToFind = (text: unknown): string[] =>
  wordsToFind(textWords(withReceiptDash(optionalText(text, 'Words to find') ?? '')))

export interface SaleSearch {
  /** By id, of everyone who ever sold. */
  staffNames: ReadonlyMap<string, string>
  /** By id, of every stock item: where goods are looked for too. */
  goodsNames?: ReadonlyMap<string, string>
}

/** Whether a row of `sales` holds the word. For lists that start from few sales, as a till's does. */
export const saleHoldsWord = (db: Db, word: string, search: SaleSearch): Expression<SqlBool> => {
  // Asked of each sale by itself: an account may have many more.
  const others = salesBesides(db, word, search).map(found => sql`exists (${found} and sale_id = sales.id)`)
  return sql`(${sql.join([numberHolds(word), sellerHolds(db, word, search), ...others], sql` or `)})`
}

/** The sales that a list of all of them starts from: found, word by word, by the index of each thing that may hold it. */
export const salesToRead = (db: Db, words: readonly string[], search: SaleSearch) => {
  const holding = (word: string) => {
    const mayHold = isIndexedWord(word) ? mayHoldWord(db, saleWords, word) : sql`true`
    const byNumber = sql`select id from sales where ${mayHold} and ${numberHolds(word)}`
    const bySeller = sql`select id from sales where ${sellerHolds(db, word, search)}`
    return sql<SqlBool>`sales.id in (${sql.join([byNumber, bySeller, ...salesBesides(db, word, search)], sql` union all `)})`
  }
  /** Looked for in one sale after another, since many hold it: the number and the seller, which an index holds, first. */
  const holdingCommon = (word: string) => {
    const others = salesBesides(db, word, search).map(found => sql`sales.id in (${found})`)
    return sql<SqlBool>`(${sql.join([numberHolds(word), sellerHolds(db, word, search), ...others], sql` or `)})`
  }
  return words.reduce(
    (sales, word) => sales.where((isCommon(word, search) ? holdingCommon : holding)(word)),
    db.selectFrom('sales'),
  )
}

/** Too short to be found by an index, as long as the letters that begin a receipt's number, or in a seller's name. */
export const isCommon = (word: string, { staffNames }: SaleSearch): boolean =>
  !isIndexedWord(word) || /^\p{L}{3}$/u.test(word) || idsNamed(staffNames, word).length > 0

const numberHolds = (word: string) => sql<SqlBool>`lower(sales.receipt_number) like ${likePattern('%', word)}`

const sellerHolds = (db: Db, word: string, { staffNames }: SaleSearch) =>
  sql<SqlBool>`sales.staff_member_id in ${textsOf(db, idsNamed(staffNames, word))}`

/** Compared here, since SQLite knows the small letters of English only. */
export const idsNamed = (names: ReadonlyMap<string, string>, word: string): string[] =>
  [...names].flatMap(([id, name]) => (name.toLowerCase().includes(word) ? [id] : []))

/** Queries for the ids of sales that hold the word in what else belongs to them. */
const salesBesides = (db: Db, word: string, { goodsNames }: SaleSearch) => [
  sql`select sale_id from sale_payments join credit_accounts on credit_accounts.id = sale_payments.credit_account_id
    where credit_accounts.search like ${likePattern('% ', word)}`,
  ...(goodsNames
    ? [
        sql`select sale_id from stock_movements where sale_id is not null
          and stock_item_id in ${textsOf(db, idsNamed(goodsNames, word))}`,
      ]
    : []),
]
