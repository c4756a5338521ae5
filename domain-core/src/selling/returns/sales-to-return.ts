/**
 * Finds the sale that goods came back from, among all that the pharmacy ever made, and shows what of it can still be returned
 * and how that would be refunded.
 */
import { type Expression, type SqlBool, sql } from 'kysely'
import { openGoodsNames, readStockItemNames } from '../../catalogue/stock-item-names.ts'
import { unindexed } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import {
  dayRange,
  type ListPage,
  PHARMACY_SALE_FILTERS,
  PHARMACY_SALE_SORTS,
  readChoice,
} from '../../vocabulary/lists.ts'
import { countRows } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readCreditAccount } from '../credit/credit-accounts.ts'
import { isPaymentMethod, type PaymentMethod } from '../payments/payments.ts'
import { creditLeft, isPaymentHere, readOwedAndRepaid, readSaleMoney } from '../sales/sale-money.ts'
import { readSalePage, readSalePageAsked, SALE_FILTERS, type SaleSummary, saleSummary } from '../sales/sale-pages.ts'
import { findSales, type SalesSelect, saleWordsToFind } from '../sales/sale-search.ts'
import { findSale, type SaleLine } from '../sales/sales.ts'
import { openSalesByDay } from '../sales/sales-by-day.ts'
import { isVoided, readVoided } from '../sales/voided-sales.ts'
import type { OwedAndRepaid } from './refund.ts'
import { readReturnedLines } from './return-checks.ts'

export interface PharmacySalesQuestion {
  filter?: (typeof PHARMACY_SALE_FILTERS)[number] | null
  sort?: (typeof PHARMACY_SALE_SORTS)[number] | null
  text?: string
  /** Calendar days. */
  from?: string | null
  to?: string | null
  limit?: number
  after?: string | null
}

export interface PharmacySaleView extends SaleSummary {
  /** One for each line. */
  lineNames: string[]
  /** The total of what came back. */
  returned: number
  fullyReturned: boolean
  voided: boolean
}

export interface SaleToReturn extends Omit<SaleSummary, 'creditAccountName'>, OwedAndRepaid {
  lines: SaleLineToReturn[]
  creditAccount: { creditAccountId: string; name: string } | null
  /** How much of the sale is still on the account. */
  creditLeft: number
  /** The total of what came back. */
  returned: number
  voided: boolean
  /** False while some of the sale's payments haven't come from its PC. Until then nothing of it can be refunded. */
  paymentHere: boolean
}

export interface SaleLineToReturn
  extends Pick<SaleLine, 'stockItemId' | 'packLevel' | 'quantity' | 'unitPrice' | 'lineTotal' | 'baseUnitsPerPack'> {
  line: number
  name: string
  returned: number
  returnable: number
  batchNumber: string | null
  expiry: string | null
}

export interface ReturnSalesDeps {
  db: Db
  scope: Scope
  countryPack: { timeZone: string }
  requireActor: RequireActor
}

export const openReturnSales = ({ db, scope, countryPack, requireActor }: ReturnSalesDeps) => {
  const readGoodsNames = openGoodsNames(scope)
  const salesByDay = openSalesByDay(scope)

  return {
    readAhead: () => salesByDay.readAhead(db),

    queries: {
      pharmacySales: async (question: PharmacySalesQuestion): Promise<ListPage<PharmacySaleView>> => {
        await requireActor(db, 'sell')
        const filter = readChoice(PHARMACY_SALE_FILTERS, question.filter, 'all', 'filter of Sales')
        const sort = readChoice(PHARMACY_SALE_SORTS, question.sort, 'newest', 'order of Sales')
        const words = saleWordsToFind(question.text)
        const { from, before } = dayRange(question, countryPack.timeZone)
        const page = readSalePageAsked(question, { sort, last: 'id' })

        // Reads the names ahead, since nothing else gets a turn during `asOfOneMoment` below.
        if (words.length > 0) await readGoodsNames(db)
        const readNames = async (db: Db) => ({
          staffNames: await readStaffNames(db, scope.businessId),
          goodsNames: words.length === 0 ? new Map() : await readGoodsNames(db),
        })
        const method = isPaymentMethod(filter) ? filter : null
        /** Answers null when it can't do without `times`: the times of all sales that hold the words. */
        const readPage = (times: readonly number[] | null) =>
          asOfOneMoment(db, async db => {
            const { staffNames, goodsNames } = await readNames(db)
            const among = (sales: SalesSelect, areFew: boolean) => {
              const pharmacy = sql.ref<string>('sales.pharmacy_id')
              let narrowed = sales.where(FILTERS[filter])
              narrowed = narrowed.where(areFew ? unindexed(db, pharmacy) : pharmacy, '=', scope.pharmacyId)
              if (from !== null) narrowed = narrowed.where('completed_at', '>=', from)
              return before === null ? narrowed : narrowed.where('completed_at', '<', before)
            }
            const isOnlyPaidBy = words.length === 0 && from === null && before === null
            const paid = method !== null && isOnlyPaidBy ? await countPaidBy(db, scope, method) : null
            const found =
              paid === null
                ? await findSales(
                    db,
                    words,
                    { staffNames, goodsNames },
                    { among, areFew: filter === 'returned' || filter === 'voided' },
                    times,
                  )
                : { sales: among(db.selectFrom('sales'), false), total: paid }
            return (
              found &&
              readSalePage(db, scope, staffNames, page, found, async saleIds => {
                const returnedOf = await readReturnedLines(db, saleIds)
                const voided = await readVoided(db, saleIds)
                return ({ summary, lines, money }) => ({
                  ...summary,
                  lineNames: lines.map(({ name }) => name),
                  returned: money.returned,
                  fullyReturned:
                    lines.length > 0 &&
                    lines.every(({ quantity }, line) => returnedOf(summary.saleId, line) >= quantity),
                  voided: voided.has(summary.saleId),
                })
              })
            )
          })
        const found = await readPage(null)
        if (found) return found
        const asked = { words, search: await readNames(db), method, from, before }
        if (sort === 'newest' && !page.after && salesByDay.isSlow(db)) {
          const newest = await salesByDay.find(db, asked, 'newest')
          if (newest.length > page.limit) {
            const found = (await readPage(newest))!
            void salesByDay.readAhead(db)
            return { ...found, counting: true }
          }
        }
        return (await readPage(await salesByDay.find(db, asked)))!
      },

      /** A voided sale is shown too. */
      saleToReturn: async ({ saleId }: { saleId: string }): Promise<SaleToReturn> =>
        asOfOneMoment(db, async db => {
          await requireActor(db, 'sell')
          const { lines, ...sale } = await findSale(db, scope.pharmacyId, saleId)
          const money = (await readSaleMoney(db, [sale.id]))(sale.id)
          const account = await readCreditAccount(db, scope.pharmacyId, money.creditAccountId)
          const names = await readStockItemNames(
            db,
            scope,
            lines.map(({ stockItemId }) => stockItemId),
          )
          const batchIds = lines.flatMap(({ batchId }) => batchId ?? [])
          const batches = new Map((await batchesOf(db, {}, batchIds)).map(batch => [batch.id, batch]))
          const returnedOf = await readReturnedLines(db, [sale.id])
          const { creditAccountName: _, ...summary } = saleSummary(
            sale,
            money,
            await readStaffNames(db, scope.businessId),
          )
          return {
            ...summary,
            returned: money.returned,
            voided: await isVoided(db, sale.id),
            paymentHere: isPaymentHere(money, sale.total),
            lines: lines.map((sold, line) => {
              const { stockItemId, packLevel, quantity, unitPrice, lineTotal, baseUnitsPerPack, batchId } = sold
              const returned = returnedOf(sale.id, line)
              const batch = batchId === null ? undefined : batches.get(batchId)
              return {
                line,
                stockItemId,
                name: names.get(stockItemId) ?? stockItemId,
                packLevel,
                quantity,
                returned,
                returnable: Math.max(0, quantity - returned),
                unitPrice,
                lineTotal,
                baseUnitsPerPack,
                batchNumber: batch?.batch_number ?? null,
                expiry: batch?.expiry ?? null,
              }
            }),
            creditAccount: account && { creditAccountId: account.creditAccountId, name: account.name },
            creditLeft: creditLeft(money),
            ...(await readOwedAndRepaid(db, money.creditAccountId)),
          }
        }),
    },
  }
}

const FILTERS: Record<(typeof PHARMACY_SALE_FILTERS)[number], Expression<SqlBool>> = {
  ...SALE_FILTERS,
  returned: sql`sales.id in (select sale_id from sale_returns)`,
}

/**
 * How many sales were paid by this method, counted from the payments alone. That works only where all sales are this
 * pharmacy's, as on its own PCs; else null.
 */
const countPaidBy = async (db: Db, { pharmacyId }: Scope, method: PaymentMethod): Promise<number | null> => {
  const others = (comparison: '<' | '>') =>
    db.selectFrom('sales').select('id').where('pharmacy_id', comparison, pharmacyId).limit(1).executeTakeFirst()
  if ((await others('<')) || (await others('>'))) return null
  const payments = db.selectFrom('sale_payments').select('sale_id').distinct().where('method', '=', method)
  return countRows(db.selectFrom(payments.as('paid')))
}

const batchesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('batches').select(['id', 'batch_number', 'expiry']).where('id', 'in', ids),
)
