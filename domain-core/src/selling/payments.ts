/**
 * How a sale was paid. A MoMo payment may be taken without its reference, which is then added later.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'
import type { Approval } from './approval.ts'

export const salePayments = table(
  'sale_payments',
  {
    id: text,
    sale_id: text,
    /** "cash", "momo" or "credit". */
    method: text,
    amount: bigint,
    tendered: bigint,
    /** What the customer got back. */
    change: bigint,
    reference: orNull(text),
    credit_account_id: orNull(text),
    buyer_name: orNull(text),
    buyer_tin: orNull(text),
    position: text,
  },
  ['id'],
  {
    indexes: [
      index('sale_payments_sale', ['sale_id']),
      index('sale_payments_credit_account', ['credit_account_id'], 'credit_account_id is not null'),
    ],
  },
)

export const PAYMENT_METHODS = ['cash', 'momo', 'credit'] as const

export type PaymentMethod = (typeof PAYMENT_METHODS)[number]

/** What a credit payment did to its account, as the PC that sold knew it. */
export interface CreditCharge {
  creditAccountId: string
  name: string
  tin: string | null
  /** Null is no limit. */
  creditLimit: number | null
  balanceBefore: number
  /** What allowed it to go over the limit. */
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

/** The reference that stands for a payment: the earliest added by position. */
export const momoReferences = table(
  'momo_references',
  { payment_id: text, reference: text, added_by: text, position: text },
  ['payment_id'],
)

/** Every reference that was added, also those that came second. */
export const momoReferenceAdditions = table(
  'momo_reference_additions',
  {
    entry_id: text,
    payment_id: text,
    reference: text,
    added_by: text,
    at: bigint,
    device_id: text,
    position: text,
    /** The till close's exception that it answers. */
    exception_entry_id: orNull(text),
  },
  ['entry_id'],
  { indexes: [index('momo_reference_additions_payment', ['payment_id', 'position'])] },
)

/** The payments that still lacked their reference when a till was closed. */
export const momoClosePayments = table(
  'momo_close_payments',
  {
    exception_entry_id: text,
    payment_id: text,
    sale_id: text,
    receipt_number: text,
    amount: bigint,
    /** Its place in the close's list. */
    place: integer,
  },
  ['exception_entry_id', 'payment_id'],
  { indexes: [index('momo_close_payments_payment', ['payment_id'])] },
)
