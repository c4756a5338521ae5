/**
 * Finds the sale that something came back from, among all that the pharmacy ever made, and shows what of it can still be
 * returned and how that would be refunded.
 */
import { type Expression, type SqlBool, sql } from 'kysely'
import { readGoodsNames, readStockItemNames } from '../../catalogue/stock-item-names.ts'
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
  pageSize,
  readChoice,
} from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  numberKey,
  readKeyset,
  textKey,
} from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readCreditAccount } from '../credit/credit-accounts.ts'
import type { PaymentMethod } from '../payments/payments.ts'
import { readNamedLines } from '../sales/named-lines.ts'
import { creditLeft, readOwedAndRepaid, readSaleMoney } from '../sales/sale-money.ts'
import { isCommon, salesToRead, saleWordsToFind } from '../sales/sale-search.ts'
import { findSale, type SaleLine } from '../sales/sales.ts'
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

interface SaleSummary extends Record<PaymentMethod, number> {
  saleId: string
  receiptNumber: string
  completedAt: number
  total: number
  staffName: string | null
  /** The total of what came back. */
  returned: number
  voided: boolean
}

export interface PharmacySaleView extends SaleSummary {
  /** One for each line. */
  lineNames: string[]
  creditAccountName: string | null
  fullyReturned: boolean
}

export interface SaleToReturn extends SaleSummary, OwedAndRepaid {
  lines: SaleLineToReturn[]
  creditAccount: { creditAccountId: string; name: string } | null
  /** What of the sale is still on the account. */
  creditLeft: number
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

export const openReturnSales = ({ db, scope, countryPack, requireActor }: ReturnSalesDeps) => ({
  queries: {
    pharmacySales: async (question: PharmacySalesQuestion): Promise<ListPage<PharmacySaleView>> => {
      await requireActor(db, 'sell')
      const filter = readChoice(PHARMACY_SALE_FILTERS, question.filter, 'all', 'filter of Sales')
      const sort = readChoice(PHARMACY_SALE_SORTS, question.sort, 'newest', 'order of Sales')
      const words = saleWordsToFind(question.text)
      const { from, before } = dayRange(question, countryPack.timeZone)
      const limit = pageSize(question.limit)
      const keyset = KEYSETS[sort]
      readKeyset(question.after, keyset)

      return asOfOneMoment(db, async db => {
        const staffNames = await readStaffNames(db, scope.businessId)
        const search = words.length === 0 ? { staffNames } : { staffNames, goodsNames: await readGoodsNames(db, scope) }
        const sales = salesToRead(db, words, search).where(FILTERS[filter])
        const matching = (isFew: boolean) => {
          const pharmacy = sql.ref<string>('sales.pharmacy_id')
          let found = sales.where(isFew ? unindexed(db, pharmacy) : pharmacy, '=', scope.pharmacyId)
          if (from !== null) found = found.where('completed_at', '>=', from)
          if (before !== null) found = found.where('completed_at', '<', before)
          return found
        }
        // Few sales are looked up one by one; of many, the first in the list's own order soon fill the page.
        const isNarrow = filter === 'returned' || filter === 'voided' || words.some(word => !isCommon(word, search))
        const total = await countRows(matching(isNarrow))
        const found = matching(isNarrow && total <= FEW)
        const columns = found.select(['id', 'receipt_number', 'completed_at', 'total', 'staff_member_id', 'lines'])
        const rows = await keysetSelect(columns, keyset, question.after, limit).execute()
        const viewOf = await saleViews(db, scope, rows.slice(0, limit), staffNames)
        const keysOf = ({ id, total, completed_at }: SaleRow) => [sort === 'total' ? total : completed_at, id]
        return keysetPage(rows, limit, keysOf, viewOf, total)
      })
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
        return {
          ...summaryOf(sale, money, await readStaffNames(db, scope.businessId)),
          voided: (await voidedOf(db, {}, [sale.id])).length > 0,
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
})

const byTime = [numberKey(sql.ref('completed_at')), textKey(sql.ref('id'))]

const KEYSETS: Record<(typeof PHARMACY_SALE_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byTime },
  oldest: { direction: 'asc', keys: byTime },
  total: { direction: 'desc', keys: [numberKey(sql.ref('total')), textKey(sql.ref('id'))] },
}

const FEW = 1000

const paidBy = (method: PaymentMethod) =>
  sql<SqlBool>`exists (select 1 from sale_payments where sale_id = sales.id and method = ${method})`

const FILTERS: Record<(typeof PHARMACY_SALE_FILTERS)[number], Expression<SqlBool>> = {
  all: sql`true`,
  cash: paidBy('cash'),
  momo: paidBy('momo'),
  credit: paidBy('credit'),
  returned: sql`sales.id in (select sale_id from sale_returns)`,
  voided: sql`sales.id in (select sale_id from sale_voids)`,
}

const voidedOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('sale_voids').select('sale_id').where('sale_id', 'in', ids),
)

const batchesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('batches').select(['id', 'batch_number', 'expiry']).where('id', 'in', ids),
)

interface SaleRow {
  id: string
  receipt_number: string
  completed_at: number
  total: number
  staff_member_id: string | null
  lines: string
}

const summaryOf = (
  sale: Omit<SaleRow, 'lines'>,
  { cash, momo, credit, returned }: Record<PaymentMethod | 'returned', number>,
  staffNames: ReadonlyMap<string, string>,
): Omit<SaleSummary, 'voided'> => ({
  saleId: sale.id,
  receiptNumber: sale.receipt_number,
  completedAt: sale.completed_at,
  total: sale.total,
  staffName: staffNames.get(sale.staff_member_id ?? '') ?? null,
  cash,
  momo,
  credit,
  returned,
})

/** What a page shows of its sales is read once for all of them. */
const saleViews = async (
  db: Db,
  scope: Scope,
  rows: readonly SaleRow[],
  staffNames: ReadonlyMap<string, string>,
): Promise<(row: SaleRow) => PharmacySaleView> => {
  const ids = rows.map(({ id }) => id)
  const linesOf = await readNamedLines<SaleLine>(db, scope, rows)
  const moneyOf = await readSaleMoney(db, ids)
  const returnedOf = await readReturnedLines(db, ids)
  const voided = new Set((await voidedOf(db, {}, ids)).map(({ sale_id }) => sale_id))
  return row => {
    const sold = linesOf(row.id)
    const money = moneyOf(row.id)
    return {
      ...summaryOf(row, money, staffNames),
      lineNames: sold.map(({ name }) => name),
      creditAccountName: money.creditAccountName,
      fullyReturned: sold.length > 0 && sold.every(({ quantity }, line) => returnedOf(row.id, line) >= quantity),
      voided: voided.has(row.id),
    }
  }
}
