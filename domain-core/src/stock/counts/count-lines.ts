/**
 * The lines of a count. Counting is blind: what should be there is shown once the count is finished, and only to those who
 * may approve it.
 */
import { sql } from 'kysely'
import { searchWords } from '../../catalogue/words.ts'
import { nullsAsOnSqlite } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import {
  COUNT_LINE_FILTERS,
  COUNT_LINE_SORTS,
  type ListPage,
  pageSize,
  readChoice,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import { countRows, offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readCount } from './count-records.ts'
import type { CountPart } from './counted-packs.ts'
import { putsRight } from './latest-counting.ts'
import { countedAgainAt, leftOutLines } from './lines-to-count-again.ts'
import { inItemOrder, itemsFound, type NamedItem, withProducts } from './named-items.ts'

export interface CountLinesQuestion {
  countId: string
  filter?: (typeof COUNT_LINE_FILTERS)[number] | null
  sort?: (typeof COUNT_LINE_SORTS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface CountLineView
  extends Pick<NamedItem, 'stockItemId' | 'name' | 'strength' | 'baseUnit' | 'packLevels'> {
  counted: number
  parts: CountPart[]
  countedAt: number
  countedBy: string
  countedByName: string | null
  /** What was on record; null when the person may not see that, or the line was left out. */
  expected: number | null
  difference: number | null
  leftOut: boolean
  countedAgainAt: number | null
}

export interface CountLinesDeps {
  db: Db
  scope: Scope
  requireActor: RequireActor
}

export const openCountLines = ({ db, scope, requireActor }: CountLinesDeps) => ({
  queries: {
    /**
     * What was counted of a stock item in this count already, to be shown before it is counted again; null when nothing was.
     */
    stockCountLine: async (asked: { countId: string; stockItemId: string }): Promise<CountPart[] | null> => {
      await requireActor(db, 'receiveStock')
      const { countId } = await readCount(db, scope, asked.countId)
      const { stockItemId } = asked
      const line = typeof stockItemId === 'string' && (await partsOf.first(db, { countId, stockItemId }))
      return line ? JSON.parse(line.parts) : null
    },

    stockCountLines: async (question: CountLinesQuestion): Promise<ListPage<CountLineView>> => {
      const { permissions } = await requireActor(db, 'receiveStock')
      return asOfOneMoment(db, async db => {
        const { countId, status } = await readCount(db, scope, question.countId)
        const filter = readChoice(COUNT_LINE_FILTERS, question.filter, 'all', "filter of a count's lines")
        const sort = readChoice(COUNT_LINE_SORTS, question.sort, 'latest', "order of a count's lines")
        const words = wordsToFind(searchWords(question.text))
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const approved = status === 'approved'
        const shown = (approved || status === 'finished') && permissions.has('approveStockChanges')
        if (!shown && (filter === 'different' || sort === 'difference')) {
          refuse('invalidFilter', "The stock on record isn't shown for this count.")
        }

        const expected = shown ? (approved ? comparedWith : onRecordBefore) : sql<number | null>`null`
        const lines = itemsFound(db, scope, words)
          .innerJoin('stock_count_lines as line', 'line.stock_item_id', 'item.id')
          .where('line.count_id', '=', countId)
          .where('line.counted', 'is not', null)
        const matching = filter === 'different' ? lines.where('line.counted', '<>', expected) : lines
        const inOrder = {
          latest: matching.orderBy('line.position', 'desc'),
          name: matching,
          difference: matching.orderBy(sql`abs(line.counted - ${expected}) ${nullsAsOnSqlite(db, 'desc')}`),
        }[sort]
        const found = await inItemOrder(inOrder)
          .select(['item.id as stockItemId', 'item.product_id as productId', 'line.counted', 'line.parts'])
          .select(['line.position', 'line.at', 'line.by', expected.as('expected')])
          .limit(limit + 1)
          .offset(offset)
          .execute()
        const { rows, ...page } = offsetPage(found, offset, limit, await countRows(matching))

        const leftOut = new Set(
          approved ? (await leftOutLines(db, { countId })).map(({ stockItemId }) => stockItemId) : [],
        )
        const again = await countedAgainAt(
          db,
          countId,
          rows.filter(({ stockItemId }) => leftOut.has(stockItemId)),
        )
        const staffNames = await readStaffNames(db, scope.businessId)
        const views = (await withProducts(db, scope, rows)).map(row => {
          const { stockItemId, name, strength, baseUnit, packLevels, by, expected } = row
          const counted = row.counted ?? 0
          return {
            stockItemId,
            name,
            strength,
            baseUnit,
            packLevels,
            counted,
            parts: JSON.parse(row.parts),
            countedAt: row.at,
            countedBy: by,
            countedByName: staffNames.get(by) ?? null,
            expected,
            difference: expected === null ? null : counted - expected,
            leftOut: leftOut.has(stockItemId),
            countedAgainAt: again.get(stockItemId) ?? null,
          }
        })
        return { ...page, rows: views }
      })
    },
  },
})

const partsOf = prepared((db, p: { countId: string; stockItemId: string }) =>
  db
    .selectFrom('stock_count_lines')
    .select('parts')
    .where('count_id', '=', p.countId)
    .where('stock_item_id', '=', p.stockItemId)
    .where('counted', 'is not', null),
)

/** What the approval compared the line with; null when it left the line out. */
const comparedWith = sql<number | null>`(select compared.expected from stock_count_compared as compared
  where compared.count_id = line.count_id and compared.stock_item_id = line.stock_item_id)`

/**
 * What the approval would compare the line with: what is there now, without what moved since the line was counted. Movements by
 * which a later count or check put the stock right stay in.
 */
const onRecordBefore = sql<number | null>`(
  coalesce((select quantity from stock_item_quantities as held where held.stock_item_id = line.stock_item_id), 0)
  - coalesce((select cast(sum(base_units) as bigint) from stock_movements as moved
      where moved.stock_item_id = line.stock_item_id and moved.position >= line.position and not ${putsRight}), 0))`
