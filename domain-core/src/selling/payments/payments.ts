/**
 * How a sale was paid. A MoMo payment may be taken without its reference, which is then added later.
 */
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { earliestAt } from '../../log/position.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isText, isWhole, maybe, orNone } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { isOneOf } from '../../vocabulary/lists.ts'
import { type Approval, approvalFacts, isApproval } from '../approvals/approval.ts'
import { addMovement, movedAt, takeBackMovement } from '../credit/credit-movements.ts'

export const salePayments = table(
  'sale_payments',
  {
    id: text,
    sale_id: text,
    /** "cash", "momo" or "credit". */
    method: text,
    amount: bigint,
    tendered: bigint,
    /** The change that the customer got back. */
    change: bigint,
    reference: orNull(text),
    credit_account_id: orNull(text),
    buyer_name: orNull(text),
    buyer_tin: orNull(text),
    position: text,
  },
  ['id'],
  {
    rows: 'byKey',
    indexes: [
      index('sale_payments_sale', ['sale_id', 'method']),
      index('sale_payments_credit_account', ['credit_account_id'], 'credit_account_id is not null'),
    ],
  },
)

export const PAYMENT_METHODS = ['cash', 'momo', 'credit'] as const

export type PaymentMethod = (typeof PAYMENT_METHODS)[number]

/** What a credit payment did to its account, as far as the selling PC knew. */
export interface CreditCharge {
  creditAccountId: string
  name: string
  tin: string | null
  /** Null is no limit. */
  creditLimit: number | null
  balanceBefore: number
  /** The approval to go over the limit. */
  overLimit: Approval | null
}

/** The entry of one payment of a sale. Early ones lack `reference` and `credit`. */
export interface SalePayment {
  paymentId: string
  saleId: string
  method: PaymentMethod
  /** The part of the sale's total that it pays. */
  amount: number
  tendered: number
  change: number
  reference?: string | null
  credit?: CreditCharge | null
}

export const isPaymentMethod: Is<PaymentMethod> = value => isOneOf(PAYMENT_METHODS, value)

/** The seller of a sale that was made on the given PC. No PC can record that somebody sold on credit at another one. */
const sellerOf = prepared((db, p: { sale: string; device: string }) =>
  db.selectFrom('sales').select('staff_member_id').where('id', '=', p.sale).where('device_id', '=', p.device),
)

const insertPayment = prepared((db, row: Row<typeof salePayments>) => db.insertInto('sale_payments').values(row))

export const paymentEntries = {
  salePayment: entryType<SalePayment>({
    version: 3,
    carries: fields<SalePayment>({
      paymentId: isText,
      saleId: isText,
      method: isPaymentMethod,
      amount: isSum,
      tendered: isSum,
      change: isSum,
      reference: maybe(orNone(isText)),
      credit: maybe(
        orNone(
          fields<CreditCharge>({
            creditAccountId: isText,
            name: isText,
            tin: orNone(isText),
            creditLimit: orNone(isSum),
            balanceBefore: isWhole,
            overLimit: orNone(isApproval),
          }),
        ),
      ),
    }),
    // To sell on credit, the seller needs a permission of its own. Other payments need no more than the sale itself.
    needs: ({ credit }) => (credit ? 'sellOnCredit' : null),
    doer: async ({ credit, saleId }, trx, device) =>
      credit ? ((await sellerOf.first(trx, { sale: saleId, device }))?.staff_member_id ?? null) : null,
    exception: ({ payload: { saleId, amount, credit } }) =>
      credit?.overLimit && credit.creditLimit !== null
        ? {
            kind: 'overCreditLimit',
            ...approvalFacts(credit.overLimit),
            amount: credit.balanceBefore + amount - credit.creditLimit,
            subject: credit.name,
            saleId,
          }
        : null,
    activity: ({ saleId, method, amount, reference, credit }) => ({
      activityType: 'sale',
      saleId,
      subject: method,
      amount,
      note: reference,
      creditAccountId: credit?.creditAccountId,
      approvedBy: credit?.overLimit?.approvedBy,
    }),
    apply: async (trx, entry, position) => {
      const { paymentId, saleId, method, amount, tendered, change, reference = null, credit } = entry.payload
      await insertPayment(trx, {
        id: paymentId,
        sale_id: saleId,
        method,
        amount,
        tendered,
        change,
        reference,
        credit_account_id: credit?.creditAccountId ?? null,
        buyer_name: credit?.name ?? null,
        buyer_tin: credit?.tin ?? null,
        position,
      })
      if (!credit) return
      const { creditAccountId, overLimit: approval } = credit
      await addMovement(trx, entry, position, {
        id: paymentId,
        creditAccountId,
        kind: 'sale',
        amount,
        saleId,
        approval,
      })
    },
    copies: {
      takenAt: async (trx, { payload: { paymentId } }) =>
        earliestAt((await paymentWithId.first(trx, { paymentId }))?.position ?? null, await movedAt(trx, paymentId)),
      takeBack: async (trx, { payload: { paymentId, credit } }, position) => {
        await forgetPayment(trx, { paymentId })
        if (credit) await takeBackMovement(trx, { id: paymentId, creditAccountId: credit.creditAccountId }, position)
      },
    },
  }),
}

const forgetPayment = prepared((db, p: { paymentId: string }) =>
  db.deleteFrom('sale_payments').where('id', '=', p.paymentId),
)

const paymentWithId = prepared((db, p: { paymentId: string }) =>
  db.selectFrom('sale_payments').select('position').where('id', '=', p.paymentId),
)

const paymentsOf = prepared((db, p: { saleId: string }) =>
  db
    .selectFrom('sale_payments as payment')
    .leftJoin('momo_references as added', 'added.payment_id', 'payment.id')
    .select(['payment.id', 'payment.method', 'payment.amount', 'payment.tendered', 'payment.change'])
    .select(({ fn }) => fn.coalesce('payment.reference', 'added.reference').as('reference'))
    .select(['payment.credit_account_id', 'payment.buyer_name', 'payment.buyer_tin'])
    .where('payment.sale_id', '=', p.saleId)
    .orderBy('payment.position')
    .$narrowType<{ method: PaymentMethod }>(),
)

/** The payments of a sale in their order, each with the reference given at the sale, or else the one that was added. */
export const readPayments = (db: Db, saleId: string) => paymentsOf(db, { saleId })
