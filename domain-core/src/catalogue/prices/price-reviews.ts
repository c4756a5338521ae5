/** Prices that were set at the counter, or differently on two PCs, wait for review by somebody who may set prices. */
import { sql } from 'kysely'
import { textsIn, textsOf } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { earliestStands } from '../../database/standing.ts'
import { bigint, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { matchingIds } from '../../database/words.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import {
  type ListPage,
  optionalText,
  PRICE_REVIEW_SORTS,
  pageSize,
  readChoice,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import { countRows, offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { packLevelNamed } from '../pack-levels/pack-levels.ts'
import { readProducts } from '../products.ts'
import { searchWords } from '../words.ts'

/** A review is of one state of the price: when another price is offered, it is due again. The earliest stands. */
export const priceReviews = table(
  'price_reviews',
  { stock_item_id: text, pack_level: text, state: text, position: text, staff_member_id: text, at: bigint },
  ['stock_item_id', 'pack_level', 'state'],
)

/** A price as someone saw it. */
export interface SeenPrice {
  stockItemId: string
  packLevel: string
  state: string
}

export interface PricesReviewed {
  pharmacyId: string
  seen: SeenPrice[]
  by: string
}

export interface PriceReviewsDeps {
  db: Db
  scope: Scope
  writeAs: WriteAs
  requireActor: RequireActor
}

export interface PriceToReview extends SeenPrice {
  productId: string
  name: string
  strength: string | null
  baseUnit: string
  price: number
  /** The prices that other PCs gave the same pack. */
  others: number[]
  /** Empty when the entry does not say. */
  pricedBy: string
  pricedByName: string | null
  at: number
}

const PRICES_REVIEWED_MAX = 500
const TEXT_MAX = 200

const isShortText = (value: unknown): boolean => typeof value === 'string' && value.length <= TEXT_MAX

const isSeenPrice = (value: unknown): value is SeenPrice => {
  const { stockItemId, packLevel, state }: Unchecked<SeenPrice> = value ?? {}
  return [stockItemId, packLevel, state].every(isShortText)
}

const keyOf = ({ stockItemId, packLevel, state }: SeenPrice): string => JSON.stringify([stockItemId, packLevel, state])

export const openPriceReviews = ({ db, scope, writeAs, requireActor }: PriceReviewsDeps) => {
  const { businessId, pharmacyId } = scope

  return {
    commands: {
      /** Marks prices as reviewed. Those that have changed since they were shown go on waiting. */
      markPricesReviewed: async ({ seen }: { seen: SeenPrice[] }) => {
        if (
          !Array.isArray(seen) ||
          seen.length === 0 ||
          seen.length > PRICES_REVIEWED_MAX ||
          !seen.every(isSeenPrice)
        ) {
          return refuse('invalidSetting', 'Name 1 to 500 prices to mark looked over, as they were seen.')
        }
        const reviewed = await writeAs('editStockItems', async (trx, add, { staff }) => {
          const items = seen.map(({ stockItemId }) => stockItemId)
          const waitingHere = await waitingPrices(trx, pharmacyId)
            .where('item.id', 'in', textsOf(trx, items))
            .select(['item.id as stockItemId', 'standing.pack_level as packLevel', 'standing.state'])
            .execute()
          const keys = new Set(waitingHere.map(keyOf))
          const still = seen.filter(price => keys.delete(keyOf(price)))
          if (still.length === 0) return 0
          const marked = still.map(({ stockItemId, packLevel, state }) => ({ stockItemId, packLevel, state }))
          await add('pricesReviewed', { pharmacyId, seen: marked, by: staff.staffMemberId })
          return marked.length
        })
        return { reviewed }
      },
    },

    queries: {
      pricesToReview: async (question: {
        sort?: (typeof PRICE_REVIEW_SORTS)[number] | null
        text?: string
        limit?: number
        after?: string | null
      }): Promise<ListPage<PriceToReview>> => {
        await requireActor(db, 'editStockItems')
        const sort = readChoice(PRICE_REVIEW_SORTS, question.sort, 'newest', 'order of prices to review')
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const words = wordsToFind(searchWords(optionalText(question.text, 'Words to find')))

        const all = waitingPrices(db, pharmacyId)
        const matching =
          words.length === 0
            ? all
            : all.where(({ eb, or }) =>
                or([
                  eb('item.product_id', 'in', matchingIds(db, 'catalogue_words', words)),
                  eb('item.product_id', 'in', matchingIds(db, 'product_words', words)),
                ]),
              )
        const inOrder =
          sort === 'newest' ? matching.orderBy('standing.at', 'desc') : matching.orderBy(productName(businessId))
        const found = await inOrder
          .select(['item.id', 'item.product_id', 'standing.pack_level', 'standing.price', 'standing.state'])
          .select(['standing.staff_member_id', 'standing.at'])
          .orderBy('item.id')
          .orderBy('standing.pack_level')
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows, ...page } = offsetPage(found, offset, limit, await countRows(matching))
        const products = await readProducts(
          db,
          scope,
          rows.map(row => row.product_id),
        )
        const staff = await namesOf(db, { staff: JSON.stringify(rows.map(row => row.staff_member_id)) })
        const names = new Map(staff.map(({ id, name }) => [id, name]))
        const views = rows.flatMap((row): PriceToReview[] => {
          const product = products.get(row.product_id)
          if (!product || !packLevelNamed(product.packLevels, row.pack_level)) return []
          const pricedBy = row.staff_member_id ?? ''
          return [
            {
              stockItemId: row.id,
              productId: product.productId,
              name: product.name,
              strength: product.strength,
              baseUnit: product.baseUnit,
              packLevel: row.pack_level,
              price: row.price,
              state: row.state,
              others: row.state.split('/').slice(1).map(Number),
              pricedBy,
              pricedByName: names.get(pricedBy) ?? null,
              at: row.at,
            },
          ]
        })
        return { ...page, rows: views }
      },
    },
  }
}

/** The pharmacy's prices that wait for review. */
export const waitingPrices = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('pack_level_prices as standing')
    .innerJoin('stock_items as item', join =>
      join.onRef('item.id', '=', 'standing.stock_item_id').on('item.pharmacy_id', '=', pharmacyId),
    )
    .where('standing.pharmacy_id', '=', pharmacyId)
    // Written as in the condition of `pack_level_prices_review`: SQLite uses that index only then.
    .where('standing.review', '=', sql.lit(1))
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('price_reviews as review')
            .select('review.state')
            .whereRef('review.stock_item_id', '=', 'standing.stock_item_id')
            .whereRef('review.pack_level', '=', 'standing.pack_level')
            .whereRef('review.state', '=', 'standing.state'),
        ),
      ),
    )

/** In lower case, as lists are ordered by it. */
const productName = (businessId: string) =>
  sql<string>`lower(coalesce(
    (select name from products where id = item.product_id and business_id = ${businessId}),
    (select name from catalogue_products where id = item.product_id), ''))`

const namesOf = prepared((db, p: { staff: string }) =>
  db.selectFrom('staff_members').select(['id', 'name']).where('id', 'in', textsIn(db, p.staff)),
)

const putReview = earliestStands(priceReviews, 'position')

export const priceReviewEntries = {
  pricesReviewed: entryType<PricesReviewed>({
    version: 1,
    needs: 'editStockItems',
    activity: ({ by }) => ({ activityType: 'stock', staffMemberId: by }),
    apply: async (trx, { payload, pharmacyId, correctedTime }, position) => {
      const { seen, by }: Unchecked<PricesReviewed> = payload
      if (!Array.isArray(seen) || payload.pharmacyId !== pharmacyId || typeof by !== 'string') return
      for (const price of seen.slice(0, PRICES_REVIEWED_MAX)) {
        const { stockItemId, packLevel, state }: Unchecked<SeenPrice> = price ?? {}
        if (typeof stockItemId !== 'string') continue
        if (typeof packLevel !== 'string' || packLevel.length > TEXT_MAX) continue
        if (typeof state !== 'string' || state.length > TEXT_MAX) continue
        await putReview(trx, {
          stock_item_id: stockItemId,
          pack_level: packLevel,
          state,
          position,
          staff_member_id: by,
          at: correctedTime,
        })
      }
    },
  }),
}
