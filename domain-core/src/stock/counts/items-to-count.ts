/** Lists the stock items to count and the missing stock, and tells how far counting has got. */
import { sql } from 'kysely'
import { everyProduct, inNameOrder, isStocked } from '../../catalogue/every-product.ts'
import { readMatches } from '../../catalogue/products.ts'
import { searchWords } from '../../catalogue/words.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import {
  COUNT_ITEM_FILTERS,
  COUNT_ITEM_SORTS,
  type ListPage,
  MISSING_STOCK_SORTS,
  pageSize,
  readChoice,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import { countRows, offsetPage, readOffset } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { inItemOrder, itemsFound, type NamedItem, withProducts } from './named-items.ts'

export interface CountItemsQuestion {
  filter?: (typeof COUNT_ITEM_FILTERS)[number] | null
  sort?: (typeof COUNT_ITEM_SORTS)[number] | null
  text?: string | null
  limit?: number
  /**
   * Read as an offset into the sorted list and not as the key of a last row, so it fits a question
   * that keeps the same filter, sort and text.
   */
  after?: string | null
}

export interface MissingStockQuestion {
  sort?: (typeof MISSING_STOCK_SORTS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface ItemToCount extends NamedItem {
  /**
   * Derived from `countedAt` being present, so the two can't disagree. A time of 0 would still
   * mean counted.
   */
  counted: boolean
  /** When it was first counted. */
  countedAt: number | null
}

export interface MissingItem extends NamedItem {
  /** Below zero. */
  quantity: number
}

export interface ItemsToCountDeps {
  db: Db
  scope: Scope
  requireActor: RequireActor
}

export const openItemsToCount = ({ db, scope, requireActor }: ItemsToCountDeps) => ({
  queries: {
    countItems: async (question: CountItemsQuestion): Promise<ListPage<ItemToCount>> => {
      // Comes before the question is read, so an actor who is refused learns nothing about the
      // choices or the search text.
      await requireActor(db, 'receiveStock')
      const filter = readChoice(COUNT_ITEM_FILTERS, question.filter, 'all', 'filter of Stock Items')
      const sort = readChoice(COUNT_ITEM_SORTS, question.sort, 'name', 'order of Stock Items')
      const words = wordsToFind(searchWords(question.text))
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)
      // The conditions are built for each filter and one set is picked. `counted` doesn't ask
      // whether the product is stocked, since its own condition already starts from this
      // pharmacy's stock items. In `notYetCounted` the `not` binds more loosely than `in`, so it
      // negates the whole membership test.
      const wanted = {
        all: [isStocked(scope)],
        counted: [hasCountedItem(scope)],
        notYetCounted: [isStocked(scope), sql<boolean>`not ${hasCountedItem(scope)}`],
      }[filter]
      // Page, total, products and first counts come from separate queries. The inner `db` hides
      // the outer one on purpose: a read through the outer one could see a count that the others
      // don't.
      return asOfOneMoment(db, async db => {
        const matching = everyProduct(db, scope, words, wanted)
        // Asks for one row more than a page holds, so that `offsetPage` can see whether another
        // page follows: a limit of 20 fetches up to 21 rows.
        const found = await inNameOrder(matching, sort === 'name' ? 'asc' : 'desc')
          .limit(limit + 1)
          .offset(offset)
          .execute()
        // `matching` is still without limit and offset here, because Kysely's builders return new
        // queries and leave the old one unchanged. So the total covers the whole search.
        const total = await countRows(db.selectFrom(matching.as('product')))
        const { rows, ...page } = offsetPage(found, offset, limit, total)
        const ids = rows.map(({ id }) => id)
        const products = await readMatches(db, scope, ids)
        // Goes through `ids` and not through the map, which keeps the sorted order of the page. An
        // id without a readable product drops out.
        const shown = ids.flatMap(id => products.get(id) ?? [])
        const itemIds = shown.flatMap(({ stockItem }) => stockItem?.stockItemId ?? [])
        // Stock items without a row in `counted_stock_items` are missing from this map, and that
        // absence is what becomes `countedAt: null` below.
        const first = new Map((await firstCounts(db, {}, itemIds)).map(({ stock_item_id, at }) => [stock_item_id, at]))
        const views = shown.flatMap(({ stockItem, productId, name, strength, form, baseUnit, packLevels }) => {
          if (!stockItem) return []
          const { stockItemId } = stockItem
          const countedAt = first.get(stockItemId) ?? null
          const item = { stockItemId, productId, name, strength, form, baseUnit, packLevels }
          return [{ ...item, counted: countedAt !== null, countedAt }]
        })
        return { ...page, rows: views }
      })
    },

    // Needs no `asOfOneMoment`: both numbers come from a single statement.
    countProgress: async (): Promise<{ stockItems: number; counted: number }> => {
      await requireActor(db, 'receiveStock')
      return readCountProgress(db, scope.pharmacyId)
    },

    /** Counted stock items whose quantity is below zero: more was sold than there was. */
    missingStock: async (question: MissingStockQuestion): Promise<ListPage<MissingItem>> => {
      await requireActor(db, 'approveStockChanges')
      const sort = readChoice(MISSING_STOCK_SORTS, question.sort, 'most', 'order of Missing Stock')
      const words = wordsToFind(searchWords(question.text))
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)
      return asOfOneMoment(db, async db => {
        // The inner join drops stock items that were never counted, whose negative quantity says
        // nothing about a loss. `counted_stock_items` has one row per stock item, so the join
        // doesn't double any. A quantity of exactly zero isn't missing.
        const matching = itemsFound(db, scope, words)
          .innerJoin('counted_stock_items as counted', 'counted.stock_item_id', 'item.id')
          .innerJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
          .where('held.quantity', '<', 0)
        // Ascending quantity puts the largest shortage first, -60 before -2. `inItemOrder` adds
        // its name order after it, so that equal shortages keep a fixed order from page to page.
        const found = await inItemOrder(sort === 'most' ? matching.orderBy('held.quantity') : matching)
          .select(['item.id as stockItemId', 'item.product_id as productId', 'held.quantity'])
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows, ...page } = offsetPage(found, offset, limit, await countRows(matching))
        return { ...page, rows: await withProducts(db, scope, rows) }
      })
    },
  },
})

/**
 * Whether the stock item of the row `product` was counted. A merge may have moved it onto a catalogue product that this PC's
 * copy lacks: then it is found by its local product.
 */
const hasCountedItem = ({ pharmacyId }: Scope) => {
  // A cross join begins with the counted stock items, however many are stocked.
  const counted = sql`from counted_stock_items as counted cross join stock_items as item
    where item.id = counted.stock_item_id and item.pharmacy_id = ${pharmacyId}`
  // The outer query must call its row `product`. A stock item with product_id C and stocked_for L
  // puts both C and L in the list, so either row matches. The `<>` skips a second copy when they
  // are equal, and also a null stocked_for: one null in the list would make the negated test null
  // instead of true, and uncounted products would vanish from `notYetCounted`.
  return sql<boolean>`product.id in (select item.product_id ${counted}
    union all select item.stocked_for ${counted} and item.product_id <> item.stocked_for)`
}

const firstCounts = preparedForTexts((db, _: object, stockItemIds) =>
  db.selectFrom('counted_stock_items').select(['stock_item_id', 'at']).where('stock_item_id', 'in', stockItemIds),
)

/**
 * The left join keeps uncounted stock items with a null, which `count` of a column skips and
 * `countAll` doesn't. Five stock items of which two were counted give 5 and 2.
 */
const progressOf = prepared((db, p: { pharmacyId: string }) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('counted_stock_items as counted', 'counted.stock_item_id', 'item.id')
    .select(({ fn }) => [
      fn.countAll<number>().as('stock_items'),
      fn.count<number>('counted.stock_item_id').as('counted'),
    ])
    .where('item.pharmacy_id', '=', p.pharmacyId),
)

/**
 * Checks no permission itself; `countProgress` asks for the actor before it calls this.
 */
export const readCountProgress = async (
  db: Db,
  pharmacyId: string,
): Promise<{ stockItems: number; counted: number }> => {
  const progress = await progressOf.first(db, { pharmacyId })
  return { stockItems: Number(progress?.stock_items ?? 0), counted: Number(progress?.counted ?? 0) }
}
