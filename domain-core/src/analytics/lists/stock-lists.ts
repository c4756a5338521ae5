/**
 * What the lists about stock share: reading their questions, their orders, and cutting a page out of a list that is worked
 * out as a whole.
 */
import { type DialectAdapter, sql } from 'kysely'
import { loadedCopy } from '../../catalogue/master-catalogue/master-catalogue.ts'
import { ofEveryItem } from '../../catalogue/stock-item-names.ts'
import { searchWords } from '../../catalogue/words.ts'
import { keptAnswer } from '../../database/noted-changes.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns } from '../../database/turns.ts'
import { byCodeUnits } from '../../log/position.ts'
import { itemsFound, type NamedItem, withProducts } from '../../stock/counts/named-items.ts'
import { isCalendarDate } from '../../vocabulary/calendar.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { type ListPage, optionalText, pageSize, wordsToFind } from '../../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import type { HeldStock } from './held-stock.ts'
import type { StockQuestion, StockRow } from './questions.ts'

export interface Reading {
  db: Db
  scope: Scope
}

export interface ReadOptions {
  /** Whether the person who asks may see what stock cost, and what sales brought in. */
  costs?: boolean
  money?: boolean
  /** All rows at once, whatever page is asked for. */
  whole?: boolean
  only?: Only
  /** What all stock items held on the day, if it has been read already. */
  held?: ReadonlyMap<string, HeldStock>
}

/** Only this stock item, or only that of this product. */
interface Only {
  stockItem?: string
  product?: string
}

export interface Asked {
  day: string
  words: string[]
  only: Only
  offset: number
  limit: number
}

export const dayAsked = ({ day }: Unchecked<StockQuestion>): string =>
  isCalendarDate(day) ? day : refuse('invalidFilter', 'The day is a calendar date, written YYYY-MM-DD.')

export const askedOf = (question: Unchecked<StockQuestion>, { whole = false, only = {} }: ReadOptions): Asked => {
  const day = dayAsked(question)
  const words = wordsToFind(searchWords(optionalText(question.text, 'Words to find')))
  if (whole) return { day, words, only, offset: 0, limit: Number.MAX_SAFE_INTEGER }
  return { day, words, only, offset: readOffset(question.after), limit: pageSize(question.limit) }
}

export interface Item {
  stockItemId: string
  productId: string
}

/** The stock items asked for, by name. Lists in another order keep this one among equal items. */
export const itemsAsked = async (
  { db, scope }: Reading,
  { words, only: { stockItem, product } }: Pick<Asked, 'words' | 'only'>,
): Promise<readonly Item[]> => {
  if (words.length === 0 && stockItem === undefined && product === undefined) return everyItem(db, scope)
  let items = itemsFound(db, scope, words)
  if (stockItem !== undefined) items = items.where('item.id', '=', stockItem)
  if (product !== undefined) items = items.where('item.product_id', '=', product)
  return byName(items).execute()
}

const keptItems = new WeakMap<DialectAdapter, ReturnType<typeof keptAnswer<readonly Item[]>>>()

/** All stock items, by name. The list is kept until one is added or a name changes. */
const everyItem = async (db: Db, scope: Scope): Promise<readonly Item[]> => {
  const { adapter } = db.getExecutor()
  const kept = keptItems.get(adapter) ?? keptAnswer<readonly Item[]>()
  keptItems.set(adapter, kept)
  const restsOn = { tables: ['stock_items', 'products'], copy: await loadedCopy(db) } as const
  return kept(db, restsOn, async () => {
    const items = await ofEveryItem(db, ids => namedItems(db, scope, ids))
    items.sort((a, b) => byCodeUnits(a.name, b.name) || byCodeUnits(a.stockItemId, b.stockItemId))
    return items.map(({ stockItemId, productId }) => ({ stockItemId, productId }))
  })
}

/** In small letters. */
const NAME = sql<string>`lower(coalesce(local.name, listed.name, ''))`

const namedItems = preparedForTexts((db, scope: Scope, ids) =>
  itemsFound(db, scope, [])
    .select(['item.id as stockItemId', 'item.product_id as productId', NAME.as('name')])
    .where('item.id', 'in', ids),
)

const byName = (items: ReturnType<typeof itemsFound>) =>
  items.select(['item.id as stockItemId', 'item.product_id as productId']).orderBy(NAME).orderBy('item.id')

/** Stock items without such a value come last. */
export const leastFirst = <T>(list: readonly T[], of: (item: T) => number | null): T[] =>
  list
    .map(item => ({ item, value: of(item) ?? Number.POSITIVE_INFINITY }))
    .sort((a, b) => (a.value === b.value ? 0 : a.value - b.value))
    .map(({ item }) => item)

export const mostFirst = <T>(list: readonly T[], of: (item: T) => number | null): T[] =>
  leastFirst(list, item => {
    const value = of(item)
    return value === null ? null : -value
  })

/** How many rows are put together at once, for which a sale waits. */
const ROWS = 200

export const pageOf = async <Found, Row>(
  found: readonly Found[],
  { offset, limit }: Asked,
  show: (found: readonly Found[]) => Promise<readonly Row[]>,
): Promise<ListPage<Row>> => {
  const { rows, ...page } = offsetPage(found.slice(offset, offset + limit + 1), offset, limit, found.length)
  return { ...page, rows: await inTurns(rows, ROWS, show) }
}

/** Makes the rows, with each product as this pharmacy sees it. A stock item whose product can't be read is left out. */
export const rowsOf = async <Found extends Item, More>(
  { db, scope }: Reading,
  found: readonly Found[],
  more: (item: Found & NamedItem) => More,
): Promise<(StockRow & More)[]> =>
  (await withProducts(db, scope, found)).map(item => {
    const { stockItemId, productId, name, strength, baseUnit } = item
    return { stockItemId, productId, name, strength, baseUnit, ...more(item) }
  })
