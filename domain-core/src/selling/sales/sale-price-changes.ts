/**
 * A line of a sale that sold at another price than the pharmacy's, because somebody approved it.
 */
import type { ExceptionFacts } from '../../oversight/exception-kinds.ts'
import { type Approval, approvalFacts } from '../approvals/approval.ts'
import { percentOf } from './percent.ts'
import type { Sale } from './sales.ts'

export interface PriceChange {
  /** How much it takes off the line; below zero when the price was raised. */
  amount: number
  /** `amount` in percent of the line at its list price, with two decimals at most; null when the list price was zero. */
  percent: number | null
  approval: Approval
}

/** The one exception for all changed prices of a sale. It names a person, reason or note only if every change has the same. */
export const priceChangesOf = ({ receiptNumber, lines }: Sale): ExceptionFacts | null => {
  const changed = lines.flatMap(({ priceChange, listPrice, unitPrice, quantity }) =>
    priceChange ? [{ ...priceChange, listTotal: (listPrice ?? unitPrice) * quantity }] : [],
  )
  const [first, ...others] = changed.map(({ approval }) => approvalFacts(approval))
  if (!first) return null
  const common = <Fact extends keyof typeof first>(fact: Fact) =>
    others.every(other => other[fact] === first[fact]) ? first[fact] : null
  const amount = changed.reduce((sum, change) => sum + change.amount, 0)
  const listTotal = changed.reduce((sum, change) => sum + change.listTotal, 0)
  return {
    kind: 'priceChange',
    staffMemberId: common('staffMemberId'),
    by: common('by'),
    reason: common('reason'),
    note: common('note'),
    amount,
    percent: percentOf(amount, listTotal),
    receiptNumber,
  }
}
