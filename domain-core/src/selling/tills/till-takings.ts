import { sql } from 'kysely'
import { holdsText } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'

/** The money that came into a till's drawer and left it since it was opened. */
export interface TillTakings {
  /** The cash that was kept from sales, after change. */
  cashSales: number
  cashRepayments: number
  cashPayouts: number
  cashRefunds: number
}

/** A till, with its PC. An entry of another PC may name the same till, but moved no money in this drawer. */
interface Till {
  tillSessionId: string
  deviceId: string
}

export const readTillTakings = async (db: Db, till: Till): Promise<TillTakings> => {
  const sumOf = async (sum: typeof sales) => Number((await sum.first(db, till))?.sum ?? 0)
  return {
    cashSales: await sumOf(sales),
    cashRepayments: -(await sumOf(repayments)) || 0,
    cashPayouts: await sumOf(payouts),
    cashRefunds: await sumOf(refunds),
  }
}

/** Counts voided sales too, since it tells how busy the till was. */
export const countTillSales = async (db: Db, till: Till): Promise<number> =>
  Number((await salesIn.first(db, till))?.count ?? 0)

const salesIn = prepared((db, p: Till) =>
  db
    .selectFrom('sales')
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .where('till_session_id', '=', p.tillSessionId)
    .where('device_id', '=', p.deviceId),
)

const sales = prepared((db, p: Till) =>
  db
    .selectFrom('sales')
    .innerJoin('sale_payments', 'sale_payments.sale_id', 'sales.id')
    .leftJoin('sale_voids', 'sale_voids.sale_id', 'sales.id')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.tillSessionId)
    .where('device_id', '=', p.deviceId)
    .where('method', '=', 'cash')
    .where('void_id', 'is', null),
)

/** The sum is below zero, since repayments lower what customers owe. */
const repayments = prepared((db, p: Till) =>
  db
    .selectFrom('credit_movements')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.tillSessionId)
    .where(holdsText(db, sql.ref('position'), p.deviceId))
    .where('kind', '=', 'repayment')
    .where('method', '=', 'cash'),
)

const payouts = prepared((db, p: Till) =>
  db
    .selectFrom('cash_payouts')
    .select(({ fn }) => fn.sum<number | null>('amount').as('sum'))
    .where('till_session_id', '=', p.tillSessionId)
    .where('device_id', '=', p.deviceId),
)

const refunds = prepared((db, p: Till) =>
  db
    .selectFrom('sale_returns')
    .select(({ fn }) => fn.sum<number | null>('cash_refund').as('sum'))
    .where('till_session_id', '=', p.tillSessionId)
    .where('device_id', '=', p.deviceId),
)
