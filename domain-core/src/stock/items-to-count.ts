/**
 * What there is to count, how far counting has got, and what is missing of what was counted.
 */
import { sql } from 'kysely'
import { everyProduct, inNameOrder, isStocked, stockItemHere } from '../catalogue/every-product.ts'
import { searchWords } from '../catalogue/words.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor } from '../people/actor.ts'
import {
  COUNT_ITEM_FILTERS,
  COUNT_ITEM_SORTS,
  type ListPage,
  MISSING_STOCK_SORTS,
  pageSize,
  readChoice,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { countRows, offsetPage, readOffset } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { inItemOrder, itemsFound, type NamedItem, withProducts } from './named-items.ts'

export interface CountItemsQuestion {
  filter?: (typeof COUNT_ITEM_FILTERS)[number] | null
  sort?: (typeof COUNT_ITEM_SORTS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface MissingStockQuestion {
  sort?: (typeof MISSING_STOCK_SORTS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface ItemToCount extends NamedItem {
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
      await requireActor(db, 'receiveStock')
      const filter = readChoice(COUNT_ITEM_FILTERS, question.filter, 'all', 'filter of Stock Items')
      const sort = readChoice(COUNT_ITEM_SORTS, question.sort, 'name', 'order of Stock Items')
      const words = wordsToFind(searchWords(question.text))
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)
      const itemId = stockItemHere(scope)
      const isCounted = sql<boolean>`${itemId} in (select stock_item_id from counted_stock_items)`
      const wanted = {
        all: [],
        counted: [isCounted],
        notYetCounted: [sql<boolean>`not ${isCounted}`],
      }[filter]
      return asOfOneMoment(db, async db => {
        const matching = db.selectFrom(everyProduct(db, scope, words, [isStocked(scope), ...wanted]).as('product'))
        const found = await inNameOrder(matching, sort === 'name' ? 'asc' : 'desc')
          .select(['product.id', itemId.as('item_id')])
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows, ...page } = offsetPage(found, offset, limit, await countRows(matching))
        const items = rows.map(({ id, item_id }) => ({ stockItemId: item_id ?? '', productId: id }))
        const ids = items.map(({ stockItemId }) => stockItemId)
        const counted = new Map((await firstCounts(db, {}, ids)).map(({ stock_item_id, at }) => [stock_item_id, at]))
        const named = await withProducts(db, scope, items)
        const views = named.map(item => {
          const countedAt = counted.get(item.stockItemId) ?? null
          return { ...item, counted: countedAt !== null, countedAt }
        })
        return { ...page, rows: views }
      })
    },

    countProgress: async (): Promise<{ stockItems: number; counted: number }> => {
      await requireActor(db, 'receiveStock')
      const progress = await progressOf.first(db, { pharmacyId: scope.pharmacyId })
      return { stockItems: Number(progress?.stock_items ?? 0), counted: Number(progress?.counted ?? 0) }
    },

    /** Counted stock items of which more was sold than there was. */
    missingStock: async (question: MissingStockQuestion): Promise<ListPage<MissingItem>> => {
      await requireActor(db, 'approveStockChanges')
      const sort = readChoice(MISSING_STOCK_SORTS, question.sort, 'most', 'order of Missing Stock')
      const words = wordsToFind(searchWords(question.text))
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)
      return asOfOneMoment(db, async db => {
        const matching = itemsFound(db, scope, words)
          .innerJoin('counted_stock_items as counted', 'counted.stock_item_id', 'item.id')
          .innerJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
          .where('held.quantity', '<', 0)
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

const firstCounts = preparedForTexts((db, _: object, stockItemIds) =>
  db.selectFrom('counted_stock_items').select(['stock_item_id', 'at']).where('stock_item_id', 'in', stockItemIds),
)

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
