/**
 * The sales of the till that is open at this PC, as its screen lists them.
 */
import { sql } from 'kysely'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { type ListPage, pageSize, readChoice, TILL_SALE_FILTERS, TILL_SALE_SORTS } from '../../vocabulary/lists.ts'
import { countRows, type Keyset, keysetPage, keysetSelect, numberKey, readKeyset } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import type { PaymentMethod } from '../payments/payments.ts'
import { readNamedLines } from '../sales/named-lines.ts'
import { saleHoldsWord, saleWordsToFind } from '../sales/sale-search.ts'
import type { SaleLine } from '../sales/sales.ts'
import { readVoids, type VoidView } from '../sales/voids.ts'
import { readOpenTillSession } from './tills.ts'

export interface TillSalesQuestion {
  filter?: (typeof TILL_SALE_FILTERS)[number] | null
  sort?: (typeof TILL_SALE_SORTS)[number] | null
  text?: string
  limit?: number
  after?: string | null
}

export interface TillSaleView extends Record<PaymentMethod, number> {
  saleId: string
  receiptNumber: string
  completedAt: number
  total: number
  staffMemberId: string | null
  staffName: string | null
  lines: { name: string; packLevel: string; quantity: number; lineTotal: number; priceChanged: boolean }[]
  creditAccountName: string | null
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
      const filter = readChoice(TILL_SALE_FILTERS, question.filter, 'all', 'filter of Sales')
      const sort = readChoice(TILL_SALE_SORTS, question.sort, 'newest', 'order of Sales')
      const words = saleWordsToFind(question.text)
      const limit = pageSize(question.limit)
      const keyset = KEYSETS[sort]
      readKeyset(question.after, keyset)
      const till = await readOpenTillSession(db, device.id)
      if (!till) return { rows: [], next: null, total: 0 }

      const staffNames = await readStaffNames(db, scope.businessId)
      let found = db.selectFrom('sales').where('till_session_id', '=', till.tillSessionId)
      if (filter === 'voided') {
        found = found.where(sql<boolean>`exists (select 1 from sale_voids where sale_id = sales.id)`)
      } else if (filter !== 'all') {
        found = found.where(
          sql<boolean>`exists (select 1 from sale_payments where sale_id = sales.id and method = ${filter})`,
        )
      }
      for (const word of words) found = found.where(saleHoldsWord(db, word, { staffNames }))

      const columns = found.selectAll()
      const rows = await keysetSelect(columns, keyset, question.after, limit).execute()
      const viewOf = await saleViews(db, scope, rows.slice(0, limit), staffNames)
      return keysetPage(
        rows,
        limit,
        row => [sort === 'total' ? row.total : row.completed_at, row.receipt_sequence],
        viewOf,
        await countRows(columns),
      )
    },
  },
})

const byTime = [numberKey(sql.ref('completed_at')), numberKey(sql.ref('receipt_sequence'))]

const KEYSETS: Record<(typeof TILL_SALE_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byTime },
  oldest: { direction: 'asc', keys: byTime },
  total: { direction: 'desc', keys: [numberKey(sql.ref('total')), numberKey(sql.ref('receipt_sequence'))] },
}

const paymentsOf = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('sale_payments')
    .leftJoin('credit_accounts', 'credit_accounts.id', 'credit_account_id')
    .select(['sale_id', 'method', 'amount', 'credit_accounts.name'])
    .where('sale_id', 'in', ids),
)

interface SaleRow {
  id: string
  receipt_number: string
  completed_at: number
  total: number
  staff_member_id: string | null
  lines: string
}

/** What a page shows of its sales is read once for all of them. */
const saleViews = async (
  db: Db,
  scope: Scope,
  rows: readonly SaleRow[],
  staffNames: ReadonlyMap<string, string>,
): Promise<(row: SaleRow) => TillSaleView> => {
  const ids = rows.map(({ id }) => id)
  const linesOf = await readNamedLines<SaleLine>(db, scope, rows)
  const payments = Map.groupBy(await paymentsOf(db, {}, ids), payment => payment.sale_id)
  const voids = await readVoids(db, ids, staffNames)
  return row => {
    const paid = payments.get(row.id) ?? []
    const paidBy = (method: PaymentMethod) =>
      paid.reduce((sum, payment) => sum + (payment.method === method ? payment.amount : 0), 0)
    return {
      saleId: row.id,
      receiptNumber: row.receipt_number,
      completedAt: row.completed_at,
      total: row.total,
      staffMemberId: row.staff_member_id,
      staffName: staffNames.get(row.staff_member_id ?? '') ?? null,
      lines: linesOf(row.id).map(({ name, packLevel, quantity, lineTotal, priceChange }) => ({
        name,
        packLevel,
        quantity,
        lineTotal,
        priceChanged: priceChange !== null,
      })),
      cash: paidBy('cash'),
      momo: paidBy('momo'),
      credit: paidBy('credit'),
      creditAccountName: paid.find(({ name }) => name !== null)?.name ?? null,
      voided: voids.get(row.id) ?? null,
    }
  }
}
