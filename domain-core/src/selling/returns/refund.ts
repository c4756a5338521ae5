/**
 * How a return is refunded: off the customer's credit account as far as the sale is still on it, and the rest in cash out
 * of the till, also what had been paid by MoMo.
 *
 * Of what goes back on the account, the part that the customer has paid for already may be handed over in cash instead, if
 * someone approves that.
 */

/** What the customer's credit account owes, and how much of its credit was paid back. */
export interface OwedAndRepaid {
  owed: number
  /** Without what was written off, which nobody paid, and without what refunds have paid out in cash again. */
  repaid: number
}

/** `left` is how much of the sale is still on the account. */
export const refundOf = (total: number, left: number): { cash: number; credit: number } => {
  const credit = Math.min(total, left)
  return { cash: total - credit, credit }
}

/** The most of a refund's credit part that may be paid in cash: what the account no longer owes, as far as it was paid. */
export const repaidCreditInCash = (credit: number, { owed, repaid }: OwedAndRepaid): number =>
  Math.min(Math.max(0, credit - Math.max(0, owed)), repaid)
