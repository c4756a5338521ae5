/**
 * The sales of the till that is open at this PC, as its screen lists them.
 */
import type { Db } from '../../database/tables.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { type ListPage, readChoice, TILL_SALE_FILTERS, TILL_SALE_SORTS } from '../../vocabulary/lists.ts'
import { countRows } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readSalePage, readSalePageAsked, SALE_FILTERS, type SaleSummary } from '../sales/sale-pages.ts'
import { saleHoldsWord, saleWordsToFind } from '../sales/sale-search.ts'
import { readVoids, type VoidView } from '../sales/voids.ts'
import { readOpenTillSession } from './tills.ts'

export interface TillSalesQuestion {
  filter?: (typeof TILL_SALE_FILTERS)[number] | null
  sort?: (typeof TILL_SALE_SORTS)[number] | null
  text?: string
  limit?: number
  after?: string | null
}

export interface TillSaleView extends SaleSummary {
  staffMemberId: string | null
  /**
   * A line only tells that its price was changed: priceChanged is true when the line carries a
   * priceChange, and the change itself isn't passed on.
   */
  lines: { name: string; packLevel: string; quantity: number; lineTotal: number; priceChanged: boolean }[]
  /** The total of what came back. A sale with a return can't be voided any more. */
  returned: number
  voided: VoidView | null
}

export interface TillSalesDeps {
  db: Db
  scope: Scope
  device: { id: string }
}

export const openTillSales = ({ db, scope, device }: TillSalesDeps) => ({
  queries: {
    tillSales: async (question: TillSalesQuestion): Promise<ListPage<TillSaleView>> => {
      // The whole question is read before the till is looked up, so what these readers refuse is
      // refused whether or not a till is open.
      const filter = readChoice(TILL_SALE_FILTERS, question.filter, 'all', 'filter of Sales')
      const sort = readChoice(TILL_SALE_SORTS, question.sort, 'newest', 'order of Sales')
      const words = saleWordsToFind(question.text)
      const page = readSalePageAsked(question, { sort, last: 'receipt_sequence' })
      const till = await readOpenTillSession(db, device.id)
      // A closed till is no error for this list: it gives an empty page with nothing after it.
      if (!till) return { rows: [], next: null, total: 0 }

      const staffNames = await readStaffNames(db, scope.businessId)
      // Each word adds one more condition to the till's filtered sales, and Kysely joins
      // conditions with "and", so a sale has to match all the words. Without words the query stays
      // as it began.
      const sales = words.reduce(
        (found, word) => found.where(saleHoldsWord(db, word, { staffNames })),
        db.selectFrom('sales').where('till_session_id', '=', till.tillSessionId).where(SALE_FILTERS[filter]),
      )
      // The total is counted on the query before it is cut into pages, so it covers the matching
      // sales of the till and not just the rows of this page.
      const found = { sales, total: await countRows(sales) }
      // The callback gets the ids of the page's sales, reads their voids in one go, and returns
      // the function that shapes a single sale. Reading voids inside that inner function would
      // cost a query per row.
      return readSalePage(db, scope, staffNames, page, found, async saleIds => {
        const voids = await readVoids(db, saleIds, staffNames)
        return ({ summary, staffMemberId, lines, money }) => ({
          ...summary,
          staffMemberId,
          lines: lines.map(({ name, packLevel, quantity, lineTotal, priceChange }) => ({
            name,
            packLevel,
            quantity,
            lineTotal,
            priceChanged: priceChange !== null,
          })),
          returned: money.returned,
          voided: voids.get(summary.saleId) ?? null,
        })
      })
    },
  },
})
