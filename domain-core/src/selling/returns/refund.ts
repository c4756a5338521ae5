/**
 * How a return is refunded: off the customer's credit account as far as the sale is still on it, and the rest in cash out
 * of the till, also what had been paid by MoMo.
 *
 * Of what goes back on the account, the part that the customer has paid for already may be handed over in cash instead, if
 * someone approves that.
 */

/** Of the customer's credit account. */
export interface OwedAndRepaid {
  owed: number
  /** Less what was written off, which nobody paid, and what was already paid out in cash again. */
  repaid: number
}

/** `left` is what of the sale is still on the account. */
export const refundOf = (total: number, left: number): { cash: number; credit: number } => {
  const credit = Math.min(total, left)
  return { cash: total - credit, credit }
}

/** The most of a refund's credit part that may be paid in cash: what the account no longer owes, as far as it was paid. */
export const repaidCreditInCash = (credit: number, { owed, repaid }: OwedAndRepaid): number =>
  Math.min(Math.max(0, credit - Math.max(0, owed)), repaid)
