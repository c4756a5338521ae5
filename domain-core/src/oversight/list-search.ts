/**
 * Searches the activity log and the exceptions register, which grow with every day of trade. Each of the two says where its own
 * texts are, and which columns name people and things. These are found by their names of today.
 *
 * Every index holds the places of its rows. So hundreds of thousands of rows are searched by place, without reading them.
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
  readonly table: 'activity' | 'exceptions'
  /** The word index of the rows' own texts. */
  readonly words?: WordIndex
  /**
   * The column of the person who did it, which most rows have. The activity log has it in one index with the rows' own texts,
   * so that one pass finds both.
   */
  readonly doer: string
  /** The columns of other people, each with an index of its own. */
  readonly people: readonly string[]
  readonly things: { readonly [Of in keyof ThingNames]?: readonly string[] }
  /** Further conditions under which a row holds the word, as by its sale's receipt number. Each needs an index. */
  readonly besides: (word: string, staff: RawBuilder<string>) => readonly RawBuilder<unknown>[]
}

/**
 * Rows that show the receipt number of their sale without holding it. Their index is used only if its condition is written so.
 */
export const OF_SALE = sql`sale_id is not null and receipt_number is null`

export const saleHolds = (table: string, word: string): RawBuilder<unknown> =>
  sql`${OF_SALE} and (select lower(sales.receipt_number) from sales
    where sales.id = ${sql.ref(`${table}.sale_id`)}) like ${likePattern('%', word)}`

type Names = ReadonlyMap<string, string>

/** Goods are products and stock items alike. */
type ThingNames = Record<'goods' | 'roles' | 'creditAccounts', Names>

/** Up to this many rows are looked up one by one. With more, the list is read in its own order: a page is soon full. */
export const FEW = 25_000
/** The same for words that are too short for the word index, whose rows are all over the list. */
const FEW_ALL_OVER = 1000

/** Conditions that select the rows that were found. All select the same rows; which is fastest depends on the use. */
export interface FoundRows {
  isFew: boolean
  /** For counting them all. */
  areFound: RawBuilder<SqlBool>
  /** For counting only some of them, which another index finds, as those of one PC. By their places no row is read. */
  areAmong: RawBuilder<SqlBool>
  /** For reading the first of them in the list's own order. */
  areMet: RawBuilder<SqlBool>
}

export const rowsWhere = (db: Db, table: string, conditions: readonly RawBuilder<unknown>[]) =>
  sql.join(
    conditions.map(condition => sql`select ${placeOf(db, table)} from ${sql.table(table)} where ${condition}`),
    sql` union all `,
  )

/** Finds the rows for which at least one of the conditions holds. Each condition needs an index. */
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

/** Finds the rows that hold each word. Once a word has few rows, these are looked at one by one for the words after it. */
export const searchRows = async (db: Db, list: SearchedList, ways: readonly WaysToHold[]): Promise<FoundRows[]> => {
  const { table } = list
  const found: FoundRows[] = []
  for (const { word, itself, byDoer, besides } of ways) {
    const isLong = isIndexedWord(word)
    const indexed = isLong && list.words ? sql`${mayHoldWord(db, list.words, word)} and ${itself}` : itself
    const inPassing = sql<SqlBool>`(${itself} or ${byDoer}
      or ${placeOf(db, table)} in (${rowsWhere(db, table, besides)}))`
    if (found.some(({ isFew }) => isFew)) {
      found.push({ isFew: false, areFound: inPassing, areAmong: inPassing, areMet: inPassing })
      continue
    }
    const byIndex = await findByIndex(db, table, [indexed, byDoer, ...besides], isLong ? FEW : FEW_ALL_OVER)
    found.push(byIndex.isFew ? byIndex : { ...byIndex, areFound: inPassing, areMet: inPassing })
  }
  return found
}

const readThingNames = async (db: Db, businessId: string, { table, things }: SearchedList): Promise<ThingNames> => ({
  goods: await readGoods(db, businessId, table, things.goods ?? []),
  roles: things.roles ? new Map((await readRoles(db, businessId)).map(({ roleId, name }) => [roleId, name])) : NONE,
  creditAccounts: things.creditAccounts
    ? new Map((await accountNames(db, {})).map(row => [row.id, JSON.parse(row.value) as string]))
    : NONE,
})

const NONE: Names = new Map()

/** The names of credit accounts, also of one whose own entry hasn't come to this PC yet. */
const accountNames = prepared((db, _: object) =>
  db.selectFrom('credit_account_settings').select(['credit_account_id as id', 'value']).where('field', '=', 'name'),
)

/** The names of all stock items and products that the list's rows name. */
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
