import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'

/** What came into a till's drawer and went out of it since it was opened. */
export interface TillTakings {
  /** What was kept of cash handed over for sales. */
  cashSales: number
  cashRepayments: number
  cashPayouts: number
  cashRefunds: number
}

export const readTillTakings = async (db: Db, tillSessionId: string): Promise<TillTakings> => {
  const sumOf = async (sum: typeof sales) => Number((await sum.first(db, { till: tillSessionId }))?.sum ?? 0)
  return {
    cashSales: await sumOf(sales),
    cashRepayments: -(await sumOf(repayments)) || 0,
    cashPayouts: await sumOf(payouts),
    cashRefunds: await sumOf(refunds),
  }
}

/** Voided ones too: it tells how busy the till was. */
export const countTillSales = async (db: Db, tillSessionId: string): Promise<number> =>
  Number((await salesIn.first(db, { till: tillSessionId }))?.count ?? 0)

const salesIn = prepared((db, p: { till: string }) =>
  db
    .selectFrom('sales')
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .where('till_session_id', '=', p.till),
)

const sales = prepared((db, p: { till: string }) =>
  db
    .selectFrom('sales')
    .innerJoin('sale_payments', 'sale_payments.sale_id', 'sales.id')
    .leftJoin('sale_voids', 'sale_voids.sale_id', 'sales.id')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.till)
    .where('method', '=', 'cash')
    .where('void_id', 'is', null),
)

/** They lower what is owed, and so stand below zero. */
const repayments = prepared((db, p: { till: string }) =>
  db
    .selectFrom('credit_movements')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.till)
    .where('kind', '=', 'repayment')
    .where('method', '=', 'cash'),
)

const payouts = prepared((db, p: { till: string }) =>
  db
    .selectFrom('cash_payouts')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.till),
)

const refunds = prepared((db, p: { till: string }) =>
  db
    .selectFrom('sale_returns')
    .select(({ fn }) => fn.sum<number | null>('cash_refund').as('sum'))
    .where('till_session_id', '=', p.till),
)
