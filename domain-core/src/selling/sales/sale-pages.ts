/**
 * What the lists of a till's sales and of the whole pharmacy's have in common: their filters, their order, and what they show
 * of each sale.
 */
import { type Expression, type SelectQueryBuilder, type SqlBool, sql } from 'kysely'
import type { Db, Schema } from '../../database/tables.ts'
import { type ListPage, type PHARMACY_SALE_SORTS, pageSize } from '../../vocabulary/lists.ts'
import { type Keyset, keysetPage, keysetSelect, numberKey, readKeyset, textKey } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import type { PaymentMethod } from '../payments/payments.ts'
import { readNamedLines } from './named-lines.ts'
import { readSaleMoney, type SaleMoney } from './sale-money.ts'
import type { SaleLine } from './sales.ts'

export interface SaleSummary extends Record<PaymentMethod, number> {
  saleId: string
  receiptNumber: string
  completedAt: number
  total: number
  staffName: string | null
  creditAccountName: string | null
}

const paidBy = (method: PaymentMethod) =>
  sql<SqlBool>`exists (select 1 from sale_payments where sale_id = sales.id and method = ${method})`

export const SALE_FILTERS = {
  all: sql<SqlBool>`true`,
  cash: paidBy('cash'),
  momo: paidBy('momo'),
  credit: paidBy('credit'),
  voided: sql<SqlBool>`sales.id in (select sale_id from sale_voids)`,
} as const satisfies Record<string, Expression<SqlBool>>

type Sort = (typeof PHARMACY_SALE_SORTS)[number]

/**
 * The column that puts sales of the same time or total in order. The receipt's sequence does where all are of one PC, else
 * the id.
 */
type Last = 'receipt_sequence' | 'id'

const keysetOf = (sort: Sort, last: Last): Keyset => ({
  direction: sort === 'oldest' ? 'asc' : 'desc',
  keys: [
    numberKey(sql.ref(sort === 'total' ? 'total' : 'completed_at')),
    last === 'id' ? textKey(sql.ref('id')) : numberKey(sql.ref('receipt_sequence')),
  ],
})

export interface SalePageAsked {
  sort: Sort
  last: Last
  after: unknown
  limit: number
}

/** Checks which page is asked for, before anything is read. */
export const readSalePageAsked = (
  { after, limit }: { after?: unknown; limit?: unknown },
  order: Pick<SalePageAsked, 'sort' | 'last'>,
): SalePageAsked => {
  const size = pageSize(limit)
  readKeyset(after, keysetOf(order.sort, order.last))
  return { ...order, after, limit: size }
}

type SaleRow = Pick<
  Schema['sales'],
  'id' | 'receipt_number' | 'receipt_sequence' | 'completed_at' | 'total' | 'staff_member_id' | 'lines'
>

export interface SaleShown {
  summary: SaleSummary
  staffMemberId: string | null
  lines: (SaleLine & { name: string })[]
  money: SaleMoney
}

export const saleSummary = (
  sale: Omit<SaleRow, 'lines'>,
  { cash, momo, credit, creditAccountName }: SaleMoney,
  staffNames: ReadonlyMap<string, string>,
): SaleSummary => ({
  saleId: sale.id,
  receiptNumber: sale.receipt_number,
  completedAt: sale.completed_at,
  total: sale.total,
  staffName: staffNames.get(sale.staff_member_id ?? '') ?? null,
  cash,
  momo,
  credit,
  creditAccountName,
})

/** Reads a page of sales, each thing once for all of them. `viewsOf` reads what only one of the lists shows. */
export const readSalePage = async <View>(
  db: Db,
  scope: Scope,
  staffNames: ReadonlyMap<string, string>,
  { sort, last, after, limit }: SalePageAsked,
  found: { sales: SelectQueryBuilder<Schema, 'sales', object>; total: number },
  viewsOf: (saleIds: readonly string[]) => Promise<(sale: SaleShown) => View>,
): Promise<ListPage<View>> => {
  const columns = found.sales.select(['id', 'receipt_number', 'receipt_sequence', 'completed_at', 'total'])
  const rows: SaleRow[] = await keysetSelect(
    columns.select(['staff_member_id', 'lines']),
    keysetOf(sort, last),
    after,
    limit,
  ).execute()
  const shown = rows.slice(0, limit)
  const ids = shown.map(({ id }) => id)
  const linesOf = await readNamedLines<SaleLine>(db, scope, shown)
  const moneyOf = await readSaleMoney(db, ids)
  const viewOf = await viewsOf(ids)
  return keysetPage(
    rows,
    limit,
    row => [sort === 'total' ? row.total : row.completed_at, row[last]],
    row => {
      const money = moneyOf(row.id)
      const summary = saleSummary(row, money, staffNames)
      return viewOf({ summary, staffMemberId: row.staff_member_id, lines: linesOf(row.id), money })
    },
    found.total,
  )
}
