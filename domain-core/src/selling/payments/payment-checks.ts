/**
 * Checks how a sale is paid, and works out what was left open: the payment without an amount pays the rest, and cash
 * gives change.
 */
import { isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import { isOneOf } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { optionalReference } from './momo-references.ts'
import { PAYMENT_METHODS, type SalePayment } from './payments.ts'

/** A payment as the counter asks for it. What does not belong to its method is passed over. */
export interface RequestedPayment {
  method: string
  /** One payment may leave it out: it pays the rest. */
  amount?: number
  /** The cash handed over; left out, exactly the amount. */
  tendered?: number
  /** Only for MoMo, where it may be added later. */
  reference?: string | null
  creditAccountId?: string
  overLimitApprovalId?: string | null
}

export interface CheckedPayment extends Pick<SalePayment, 'method' | 'amount' | 'tendered' | 'change'> {
  reference: string | null
  credit: { creditAccountId: string; overLimitApprovalId: string | null } | null
}

type Asked = Unchecked<RequestedPayment> & { method: SalePayment['method']; amount?: number; creditAccountId?: unknown }

export const checkPayments = (requested: unknown, total: number): CheckedPayment[] => {
  if (!Array.isArray(requested) || requested.length === 0) {
    return refuse('invalidPayment', 'A Sale needs at least one payment.')
  }
  const payments = requested.map(checkAsked)
  if (payments.filter(({ method }) => method === 'credit').length > 1) {
    refuse('invalidPayment', 'A Sale goes on one Credit Account at most.')
  }
  const open = payments.filter(({ amount }) => amount === undefined).length
  if (open > 1) refuse('invalidPayment', 'Only one payment can leave out its amount and pay the rest.')
  const rest = total - payments.reduce((sum, { amount = 0 }) => sum + amount, 0)
  // A sale of nothing is paid by one payment of nothing.
  const addsUp = open === 0 ? rest === 0 : payments.length === 1 ? rest >= 0 : rest > 0
  if (!addsUp) refuse('paymentsDontAddUp', "The payments don't add up to the Sale's total.")
  return payments.map(payment => complete(payment, payment.amount ?? rest))
}

const checkAsked = (request: unknown): Asked => {
  const { amount, ...asked }: Unchecked<RequestedPayment> = Object(request)
  const { method } = asked
  if (!isOneOf(PAYMENT_METHODS, method)) {
    return refuse('unsupportedPaymentMethod', 'A payment is cash, MoMo or credit.')
  }
  if (amount !== undefined && !isWholeNumber(amount, 1)) {
    return refuse('invalidAmount', "A payment's amount is a whole number of minor units above zero.")
  }
  if (method === 'credit' && typeof asked.creditAccountId !== 'string') {
    refuse('invalidPayment', 'A credit payment names its Credit Account.')
  }
  return { ...asked, method, ...(amount !== undefined && { amount }) }
}

const complete = (asked: Asked, amount: number): CheckedPayment => {
  const { method, tendered = amount, reference, creditAccountId, overLimitApprovalId } = asked
  const exact = { method, amount, tendered: amount, change: 0, reference: null, credit: null }
  if (method === 'momo') return { ...exact, reference: optionalReference(reference) }
  if (method === 'credit') {
    const approval = typeof overLimitApprovalId === 'string' ? overLimitApprovalId : null
    return { ...exact, credit: { creditAccountId: creditAccountId as string, overLimitApprovalId: approval } }
  }
  if (!isSum(tendered)) return refuse('invalidAmount', 'Cash tendered is a whole number of minor units.')
  if (tendered < amount) refuse('notEnoughCashTendered', 'The cash handed over is less than its part of the total.')
  return { ...exact, tendered, change: tendered - amount }
}
