/** Which lines of a sale come back, as they are chosen, and how they are refunded. */
import { refundOf, repaidCreditInCash } from '@corvessa/domain-core/rules'
import type { AnswerOf } from '../../../kit/clients/writer-client.ts'

export type SaleToReturn = AnswerOf<'saleToReturn'>
export type SaleLine = SaleToReturn['lines'][number]

/** What is chosen for one line of the sale. */
export interface LineChoice {
  /** How many come back, in digits; empty for none. */
  quantity: string
  /** Whether it goes back on the shelf. If not, it is written off. */
  restock: boolean
}

export const NOTHING_BACK: LineChoice = { quantity: '', restock: true }

const quantityText = (quantity: number): string => (quantity === 0 ? '' : String(quantity))

export const everythingBack = (lines: readonly SaleLine[], choices: readonly LineChoice[]): LineChoice[] =>
  lines.map(({ returnable }, line) => ({ ...NOTHING_BACK, ...choices[line], quantity: quantityText(returnable) }))

export const steppedQuantity = ({ quantity }: LineChoice, step: number, { returnable }: SaleLine): string =>
  quantityText(Math.min(Math.max(0, Number(quantity) + step), returnable))

type Chosen =
  | { problem: null; lines: { line: number; quantity: number; restock: boolean }[]; total: number }
  | { problem: 'nothing' }
  | { problem: 'tooMany'; line: SaleLine }

/** The lines that come back, in the order of the sale. The approval and the return must say the same. */
export const returnLinesOf = (sold: readonly SaleLine[], choices: readonly LineChoice[]): Chosen => {
  const chosen = sold.map((line, place) => {
    const { quantity, restock } = choices[place] ?? NOTHING_BACK
    return { sold: line, back: { line: line.line, quantity: Number(quantity), restock } }
  })
  const tooMany = chosen.find(({ sold, back }) => back.quantity > sold.returnable)
  if (tooMany) return { problem: 'tooMany', line: tooMany.sold }
  const coming = chosen.filter(({ back }) => back.quantity > 0)
  if (coming.length === 0) return { problem: 'nothing' }
  return {
    problem: null,
    lines: coming.map(({ back }) => back),
    total: coming.reduce((sum, { sold, back }) => sum + back.quantity * sold.unitPrice, 0),
  }
}

/** How much of the sale is on credit, and what its account owes. */
type CreditFacts = Pick<SaleToReturn, 'creditLeft' | 'owed' | 'repaid'>

export type RefundRule = 'cash' | 'owed' | 'repaid' | 'mixed'

/** How a refund of the whole sale would go back; `repaid` is the part that may be paid in cash with an approval. */
export const refundRule = (facts: CreditFacts): { rule: RefundRule; repaid: number } => {
  const { creditLeft } = facts
  if (creditLeft <= 0) return { rule: 'cash', repaid: 0 }
  const repaid = repaidCreditInCash(creditLeft, facts)
  if (repaid === 0) return { rule: 'owed', repaid }
  return { rule: repaid >= creditLeft ? 'repaid' : 'mixed', repaid }
}

/**
 * How a refund is paid. `inCash` is how much of the repaid credit was approved to be paid in cash, `payable` the most that
 * could be.
 */
export const refundSplit = (total: number, facts: CreditFacts, inCash: number) => {
  const { credit, cash } = refundOf(total, facts.creditLeft)
  const payable = repaidCreditInCash(credit, facts)
  const paid = Math.min(inCash, payable)
  return { credit: credit - paid, cash: cash + paid, repaidInCash: paid, payable }
}
