/**
 * One search for the lists that grow with all that is done: the activity log and the exceptions register. Each tells where
 * its own words are, and by which columns it names people and things; they are found by what they are called today.
 *
 * Hundreds of thousands of rows are searched by the places of their rows, since every index holds them.
 */
import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { placeOf, textsOf, unindexed } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { isIndexedWord, mayHoldWord, type WordIndex } from '../database/words.ts'
import { readRoles } from '../people/roles.ts'
import { idsNamed } from '../selling/sales/sale-search.ts'
import { countRows, likePattern } from '../vocabulary/paging.ts'

export interface SearchedList {
  /** The word index of the rows' own texts. */
  readonly words: WordIndex
  /** Who did it stands in most rows: in the index of the rows' own texts too, so that one pass over it finds both. */
  readonly doer: string
  /** The columns that name others, each with an index of its own. */
  readonly people: readonly string[]
  readonly things: { readonly [Of in keyof ThingNames]?: readonly string[] }
  /** Conditions by which a row holds a word in what belongs to it, each answered by an index too. */
  readonly besides: (word: string, staff: RawBuilder<string>) => readonly RawBuilder<unknown>[]
}

/** Rows that show what only their sale holds. Written as in the condition of their index, which is used only then. */
export const OF_SALE = sql`sale_id is not null and receipt_number is null`

export const saleHolds = (table: string, word: string): RawBuilder<unknown> =>
  sql`${OF_SALE} and (select lower(sales.receipt_number) from sales
    where sales.id = ${sql.ref(`${table}.sale_id`)}) like ${likePattern('%', word)}`

type Names = ReadonlyMap<string, string>

/** Goods are products and stock items alike. */
type ThingNames = Record<'goods' | 'roles' | 'creditAccounts', Names>

/** Up to so many rows are looked up one by one; of more, the first in the list's own order soon fill a page. */
export const FEW = 25_000
/** Words that are too short for the word index are found in rows all over the list. */
const FEW_ALL_OVER = 1000

/** The same rows, put in the way that costs least. */
export interface FoundRows {
  isFew: boolean
  /** For counting them all. */
  areFound: RawBuilder<SqlBool>
  /** For counting those of them that an index finds by something else: by their places no row is read. */
  areAmong: RawBuilder<SqlBool>
  /** For the first in the list's own order. */
  areMet: RawBuilder<SqlBool>
}

export const rowsWhere = (db: Db, table: string, conditions: readonly RawBuilder<unknown>[]) =>
  sql.join(
    conditions.map(condition => sql`select ${placeOf(db, table)} from ${sql.table(table)} where ${condition}`),
    sql` union all `,
  )

/** The rows for which one of the conditions holds, each of which has an index to find them by. */
export const findByIndex = async (
  db: Db,
  table: string,
  conditions: readonly RawBuilder<unknown>[],
  few = FEW,
): Promise<FoundRows> => {
  const found = rowsWhere(db, table, conditions)
  const some = db.selectFrom(sql`(select * from (${found}) as found limit ${sql.lit(few + 1)})`.as('some'))
  if ((await countRows(some)) <= few) {
    const areFound = sql<SqlBool>`${placeOf(db, table)} in (${found})`
    return { isFew: true, areFound, areAmong: areFound, areMet: areFound }
  }
  const areFound = sql<SqlBool>`(${sql.join(conditions, sql` or `)})`
  const areAmong = sql<SqlBool>`${unindexed(db, placeOf(db, table))} in (${found})`
  return { isFew: false, areFound, areAmong, areMet: unindexed(db, areFound) }
}

/**
 * The ways in which a row can hold a word: in its own texts, in the name of the person who did it, or in what belongs to it.
 */
export interface WaysToHold {
  word: string
  /** People whose name holds the word. */
  staffIds: readonly string[]
  itself: RawBuilder<unknown>
  byDoer: RawBuilder<unknown>
  besides: readonly RawBuilder<unknown>[]
}

export const waysToHold = async (
  db: Db,
  businessId: string,
  list: SearchedList,
  staffNames: Names,
  words: readonly string[],
): Promise<WaysToHold[]> => {
  if (words.length === 0) return []
  const names = Object.entries<Names>(await readThingNames(db, businessId, list))
  return words.map(word => {
    const staffIds = idsNamed(staffNames, word)
    const staff = textsOf(db, staffIds)
    const besides = [
      ...list.people.map(column => sql`${sql.ref(column)} in ${staff}`),
      ...names.flatMap(([of, called]) => {
        const ids = textsOf(db, idsNamed(called, word))
        return (list.things[of as keyof ThingNames] ?? []).map(column => sql`${sql.ref(column)} in ${ids}`)
      }),
      ...list.besides(word, staff),
    ]
    const itself = sql`search like ${likePattern('%', word)}`
    return { word, staffIds, itself, byDoer: sql`${sql.ref(list.doer)} in ${staff}`, besides }
  })
}

/** For each word, the rows that hold it: few are found by index, and looked at one by one for the words that follow. */
export const searchRows = async (db: Db, list: SearchedList, ways: readonly WaysToHold[]): Promise<FoundRows[]> => {
  const { name: table } = list.words.of
  const found: FoundRows[] = []
  for (const { word, itself, byDoer, besides } of ways) {
    const isIndexed = isIndexedWord(word)
    const indexed = isIndexed ? sql`${mayHoldWord(db, list.words, word)} and ${itself}` : itself
    const inPassing = sql<SqlBool>`(${itself} or ${byDoer}
      or ${placeOf(db, table)} in (${rowsWhere(db, table, besides)}))`
    if (found.some(({ isFew }) => isFew)) {
      found.push({ isFew: false, areFound: inPassing, areAmong: inPassing, areMet: inPassing })
      continue
    }
    const byIndex = await findByIndex(db, table, [indexed, byDoer, ...besides], isIndexed ? FEW : FEW_ALL_OVER)
    found.push(byIndex.isFew ? byIndex : { ...byIndex, areFound: inPassing, areMet: inPassing })
  }
  return found
}

const readThingNames = async (db: Db, businessId: string, { words, things }: SearchedList): Promise<ThingNames> => ({
  goods: await readGoods(db, businessId, words.of.name, things.goods ?? []),
  roles: things.roles ? new Map((await readRoles(db, businessId)).map(({ roleId, name }) => [roleId, name])) : NONE,
  creditAccounts: things.creditAccounts
    ? new Map((await accountNames(db, {})).map(row => [row.id, JSON.parse(row.value) as string]))
    : NONE,
})

const NONE: Names = new Map()

/** Also of an account whose own entry is still on its way. */
const accountNames = prepared((db, _: object) =>
  db.selectFrom('credit_account_settings').select(['credit_account_id as id', 'value']).where('field', '=', 'name'),
)

/** Of all that the list names, be it a stock item or a product. */
const readGoods = async (db: Db, businessId: string, table: string, columns: readonly string[]): Promise<Names> => {
  const named = columns.map(
    column =>
      sql`select distinct ${sql.ref(column)} as id from ${sql.table(table)} where ${sql.ref(column)} is not null`,
  )
  const productId = sql<string>`coalesce(item.product_id, named.id)`
  const goods = await db
    .selectFrom(sql<{ id: string }>`(${sql.join(named, sql` union `)})`.as('named'))
    .leftJoin('stock_items as item', 'item.id', 'named.id')
    .leftJoin('products as local', join => join.on('local.id', '=', productId).on('local.business_id', '=', businessId))
    .leftJoin('catalogue_products as listed', join => join.on('listed.id', '=', productId))
    .select(['named.id', 'local.name as own', 'listed.name'])
    .execute()
  return new Map(goods.map(({ id, own, name }) => [id, own ?? name ?? '']))
}
