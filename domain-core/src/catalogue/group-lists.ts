/** The product groups for the sale screen, with their products as tiles, and for the screen that arranges them. */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { type Expression, sql } from 'kysely'
import { asOfOneMoment } from '../database/one-moment.ts'
import type { Db } from '../database/tables.ts'
import {
  type ListPage,
  PRODUCT_GROUP_PRODUCT_FILTERS,
  PRODUCT_SORTS,
  pageSize,
  readChoice,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { everyProduct, inNameOrder, isStocked, pageOfProducts } from './every-product.ts'
import { groupIdsHolding, groupSizes, memberIds } from './group-members.ts'
import { hiddenTwins } from './merges/waiting-twins.ts'
import { groupAmong, readGroups } from './product-groups.ts'
import { type ProductMatch, readMatches } from './products.ts'
import { stockedTiles, type Tile } from './tiles.ts'
import { searchWords } from './words.ts'

export interface ProductGroupView {
  groupId: string
  name: string
  starter: boolean
  /** How many products are in it. */
  products: number
}

export interface GroupProductsQuestion {
  groupId: string
  filter?: (typeof PRODUCT_GROUP_PRODUCT_FILTERS)[number] | null
  sort?: (typeof PRODUCT_SORTS)[number] | null
  text?: string
  limit?: number
  after?: string | null
}

export interface GroupListsDeps {
  db: Db
  scope: Scope
  countryPack: CountryPack
  today: () => string
}

export const openGroupLists = ({ db, scope, countryPack, today }: GroupListsDeps) => ({
  queries: {
    productGroups: (): Promise<ProductGroupView[]> =>
      asOfOneMoment(db, async db => {
        const groups = await readGroups(db, scope, countryPack)
        const sizes = await groupSizes(db, scope)
        const hidden = await groupIdsHolding(db, scope, groups, [...(await hiddenTwins(db, scope)).keys()])
        for (const holding of hidden.values()) for (const id of holding) sizes.set(id, (sizes.get(id) ?? 0) - 1)
        return groups.map(({ groupId, name, starterKey }) => ({
          groupId,
          name,
          starter: starterKey !== null,
          products: sizes.get(groupId) ?? 0,
        }))
      }),

    /** The ids of the groups that hold the product. */
    productGroupsOf: ({ productId }: { productId: string }): Promise<string[]> =>
      asOfOneMoment(db, async db => {
        const groups = await readGroups(db, scope, countryPack)
        const holding = (await groupIdsHolding(db, scope, groups, [productId])).get(productId)
        return groups.map(({ groupId }) => groupId).filter(id => holding?.has(id))
      }),

    productGroupTiles: (question: {
      groupId: string
      limit?: number
      after?: string | null
    }): Promise<ListPage<Tile>> =>
      asOfOneMoment(db, async db => {
        const group = groupAmong(await readGroups(db, scope, countryPack), question.groupId)
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit, 24, 100)
        const members = db.selectFrom(everyProduct(db, scope, [], [isAmong(memberIds(db, scope, group))]).as('product'))
        const stockedFirst = members.orderBy(isStocked(scope), 'desc')
        const found = await inNameOrder(stockedFirst, 'asc').select('product.id').execute()
        const hidden = await hiddenTwins(db, scope)
        const shown = found.map(({ id }) => id).filter(id => !hidden.has(id))
        const { rows: ids, ...page } = offsetPage(shown.slice(offset, offset + limit + 1), offset, limit, shown.length)
        const tiles = await stockedTiles(db, scope, today(), ids)
        return { ...page, rows: ids.flatMap(id => tiles.get(id) ?? []) }
      }),

    /** For arranging a group: its own products, or all that could be put into it. */
    productGroupProducts: (question: GroupProductsQuestion): Promise<ListPage<ProductMatch & { member: boolean }>> =>
      asOfOneMoment(db, async db => {
        const group = groupAmong(await readGroups(db, scope, countryPack), question.groupId)
        const { groupId } = group
        const filter = readChoice(
          PRODUCT_GROUP_PRODUCT_FILTERS,
          question.filter,
          'members',
          "filter of a Product Group's Products",
        )
        const sort = readChoice(PRODUCT_SORTS, question.sort, 'name', 'order of Products')
        const words = wordsToFind(searchWords(question.text))
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const among = {
          members: [isAmong(memberIds(db, scope, group))],
          stocked: [isStocked(scope)],
          all: [],
        }[filter]
        // A hidden twin is never stocked.
        const hidden = filter === 'stocked' ? [] : [...(await hiddenTwins(db, scope)).keys()]
        const asked = { words, conditions: among, hidden, sort, offset, limit }
        const { rows: ids, ...page } = await pageOfProducts(db, scope, asked)
        const products = await readMatches(db, scope, ids)
        const holding = await groupIdsHolding(db, scope, [group], ids)
        const views = ids.flatMap(id => {
          const product = products.get(id)
          return product ? [{ ...product, member: holding.get(id)?.has(groupId) === true }] : []
        })
        return { ...page, rows: views }
      }),
  },
})

const isAmong = (ids: Expression<unknown>) => sql<boolean>`product.id in ${ids}`
