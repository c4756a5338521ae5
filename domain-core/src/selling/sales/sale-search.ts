/**
 * Finds sales by what someone types: a part of the receipt number or of the seller's name, the beginning of a word of the
 * credit account that it went on, and, where a list asks for it, a part of the name of what was sold.
 */
import { type Expression, type SelectQueryBuilder, type SqlBool, sql } from 'kysely'
import { anyCase, textsOf } from '../../database/dialect.ts'
import type { Db, Schema } from '../../database/tables.ts'
import { isIndexedWord, mayHoldWord } from '../../database/words.ts'
import { optionalText, textWords, wordsToFind } from '../../vocabulary/lists.ts'
import { countRows, likePattern } from '../../vocabulary/paging.ts'
import { saleWords } from './sales.ts'

/** People who copy a receipt number may leave out its dash, or type a blank. */
export const withReceiptDash = (typed: string): string =>
  typed.replaceAll(/\b([a-z]+)[\s\p{Pd}]*(?=\d{6,}\b)/giu, '$1-')

/**
 * The words that a person types to find sales or returns. A whole receipt number is one word, so that it finds its sale alone.
 * With a blank in it, it may also be a seller's name and a number: then it is two.
 */
export const saleWordsToFind = (text: unknown): string[] => {
  const typed = optionalText(text, 'Words to find') ?? ''
  const [, prefix, number] = /^\s*([a-z]+)\p{Pd}?(\d{6,})\s*$/iu.exec(typed) ?? []
  return prefix ? [`${prefix}-${number}`.toLowerCase()] : wordsToFind(textWords(withReceiptDash(typed)))
}

export interface SaleSearch {
  /** The names of everyone who ever sold, by id. */
  staffNames: ReadonlyMap<string, string>
  /** The names of all stock items by id, for searches that look for goods too. */
  goodsNames?: ReadonlyMap<string, string>
}

/** Up to so many sales are looked up one by one. */
const FEW = 1000

/** Whether a row of `sales` holds the word, for lists that start from few sales or show the first of very many. */
export const saleHoldsWord = (db: Db, word: string, search: SaleSearch): Expression<SqlBool> => {
  const { goodsNames } = search
  const ofAccount = sql`exists (select 1 from sale_payments
    join credit_accounts on credit_accounts.id = sale_payments.credit_account_id
    where sale_id = sales.id and ${accountHolds(word)})`
  const ofGoods =
    goodsNames &&
    sql`exists (select 1 from fact_sale_lines where sale_id = sales.id
      and stock_item_id in ${textsOf(db, idsNamed(goodsNames, word))})`
  const either = [numberHolds(db, word), sellerHolds(db, word, search), ofAccount, ...(ofGoods ? [ofGoods] : [])]
  return sql`(${sql.join(either, sql` or `)})`
}

export type SalesSelect = SelectQueryBuilder<Schema, 'sales', object>

/**
 * Finds the sales that hold every word. `among` adds the conditions of the list; `areFew` says that these leave only few
 * sales.
 *
 * If few sales hold one of the words, the search starts from them: indexes find them. Otherwise it needs `times`, the times
 * of all sales of the list that hold the words, and answers null when it has none. If there are very many of those, they
 * aren't looked up by their times, since going through the list in its own order soon fills a page.
 */
export const findSales = async (
  db: Db,
  words: readonly string[],
  search: SaleSearch,
  { among, areFew }: { among: (sales: SalesSelect, areFew: boolean) => SalesSelect; areFew: boolean },
  times: readonly number[] | null,
): Promise<{ sales: SalesSelect; total: number } | null> => {
  const all = db.selectFrom('sales')
  const holdingEach = (sales: SalesSelect, each: readonly string[]) =>
    each.reduce((found, word) => found.where(saleHoldsWord(db, word, search)), sales)
  const withTotal = async (sales: SalesSelect) => ({ sales, total: await countRows(sales) })
  if (areFew || words.length === 0) return withTotal(among(holdingEach(all, words), areFew))

  for (const word of words.filter(isIndexedWord)) {
    const found = sql`select id from sales where ${mayHoldWord(db, saleWords, word)} and ${numberHolds(db, word)}
      union all select id from sales where ${sellerHolds(db, word, search)}
      union all ${salesBesides(db, word, search)}`
    const { rows } = await sql<{ id: string }>`select id from (${found}) as found limit ${sql.lit(FEW + 1)}`.execute(db)
    if (rows.length > FEW) continue
    const few = all.where('id', 'in', idsOf(db, rows))
    const others = words.filter(other => other !== word)
    return withTotal(among(holdingEach(few, others), true))
  }

  if (times === null) return null
  const holding = (sales: SalesSelect) => among(holdingEach(sales, words), false)
  if (times.length > FEW) return { sales: holding(all), total: times.length }
  const listed = textsOf(db, times.map(String))
  const madeThen = sql<SqlBool>`completed_at in (select cast(value as bigint) from ${listed} as times)`
  return withTotal(holding(all.where(madeThen)))
}

const idsOf = (db: Db, rows: readonly { id: string }[]) =>
  textsOf(
    db,
    rows.map(({ id }) => id),
  )

const numberHolds = (db: Db, word: string) =>
  sql<SqlBool>`${anyCase(db, sql.ref('sales.receipt_number'))} like ${likePattern('%', word)}`

const sellerHolds = (db: Db, word: string, { staffNames }: SaleSearch) =>
  sql<SqlBool>`sales.staff_member_id in ${textsOf(db, idsNamed(staffNames, word))}`

export const accountHolds = (word: string) => sql<SqlBool>`credit_accounts.search like ${likePattern('% ', word)}`

/** Compared here, since SQLite knows the small letters of English only. */
export const idsNamed = (names: ReadonlyMap<string, string>, word: string): string[] =>
  [...names].flatMap(([id, name]) => (name.toLowerCase().includes(word) ? [id] : []))

/** The ids of the sales whose credit account or goods hold the word. */
const salesBesides = (db: Db, word: string, { goodsNames = new Map() }: SaleSearch) =>
  sql`select sale_id from sale_payments
      where credit_account_id in (select id from credit_accounts where ${accountHolds(word)})
    union all select sale_id from stock_movements where sale_id is not null
      and stock_item_id in ${textsOf(db, idsNamed(goodsNames, word))}`
