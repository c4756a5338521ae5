import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import type { PaymentMethod } from '../payments/payments.ts'
import type { OwedAndRepaid } from '../returns/refund.ts'

/** What was paid for a sale, and what was refunded. */
export interface SaleMoney extends Record<PaymentMethod, number> {
  /** A sale goes on one account at most. */
  creditAccountId: string | null
  /** Null too while the account has not been heard of. */
  creditAccountName: string | null
  returned: number
  /** How much of its credit has come off the account, or was paid out in cash instead. */
  creditReturned: number
}

const paymentsOf = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('sale_payments')
    .leftJoin('credit_accounts as account', 'account.id', 'credit_account_id')
    .select(['sale_id', 'method', 'amount', 'credit_account_id', 'account.name'])
    .where('sale_id', 'in', ids)
    .orderBy('position')
    .$narrowType<{ method: PaymentMethod }>(),
)

const refundsOf = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('sale_returns')
    .select(['sale_id', 'total', 'credit_refund', 'repaid_in_cash'])
    .where('sale_id', 'in', ids),
)

export const readSaleMoney = async (db: Db, saleIds: readonly string[]): Promise<(saleId: string) => SaleMoney> => {
  const payments = Map.groupBy(await paymentsOf(db, {}, saleIds), ({ sale_id }) => sale_id)
  const refunds = Map.groupBy(await refundsOf(db, {}, saleIds), ({ sale_id }) => sale_id)
  return saleId => {
    const account = { creditAccountId: null, creditAccountName: null }
    const money: SaleMoney = { cash: 0, momo: 0, credit: 0, ...account, returned: 0, creditReturned: 0 }
    for (const { method, amount, credit_account_id, name } of payments.get(saleId) ?? []) {
      money[method] += amount
      money.creditAccountId ??= credit_account_id
      money.creditAccountName ??= name
    }
    for (const { total, credit_refund, repaid_in_cash } of refunds.get(saleId) ?? []) {
      money.returned += total
      money.creditReturned += credit_refund + repaid_in_cash
    }
    return money
  }
}

/**
 * Answers whether all payments of a sale are here. Each is an entry of its own, and may come from the sale's PC later. Until
 * then nobody knows what was bought on credit, and it would be refunded in cash.
 */
export const isPaymentHere = ({ cash, momo, credit }: SaleMoney, total: number): boolean =>
  cash + momo + credit >= total

/** How much of the sale is still on the account. */
export const creditLeft = ({ credit, creditReturned }: SaleMoney): number => Math.max(0, credit - creditReturned)

export const readOwedAndRepaid = async (db: Db, creditAccountId: string | null): Promise<OwedAndRepaid> => {
  if (creditAccountId === null) return { owed: 0, repaid: 0 }
  const account = { account: creditAccountId }
  const owed = (await balanceOf.first(db, account))?.balance ?? 0
  let repaid = 0
  for (const { kind, amount } of await paidOrAdjusted(db, account)) {
    if (kind === 'repayment') repaid -= amount
    else repaid += Math.min(0, amount)
  }
  for (const { repaid_in_cash } of await paidOutAgain(db, account)) repaid -= repaid_in_cash
  return { owed, repaid: Math.max(0, repaid) }
}

const balanceOf = prepared((db, p: { account: string }) =>
  db.selectFrom('credit_balances').select('balance').where('credit_account_id', '=', p.account),
)

const paidOrAdjusted = prepared((db, p: { account: string }) =>
  db
    .selectFrom('credit_movements')
    .select(['kind', 'amount'])
    .where('credit_account_id', '=', p.account)
    // Written as in the index's own condition: it is used only then.
    .where(sql<boolean>`kind in ('repayment', 'adjustment')`),
)

const paidOutAgain = prepared((db, p: { account: string }) =>
  db.selectFrom('sale_returns').select('repaid_in_cash').where('credit_account_id', '=', p.account),
)
