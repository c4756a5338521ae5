/** Reads the amounts that are typed for a balance: what is paid of it, or what corrects it. */
import { typedAmount } from '../../kit/formats/money.ts'
import { refuseForm } from '../../kit/inputs/sending.ts'

export type OwedAmount = { ok: true; amount: number } | { ok: false; problem: 'unreadable' | 'tooMuch' }

const unreadable: OwedAmount = { ok: false, problem: 'unreadable' }
const tooMuch: OwedAmount = { ok: false, problem: 'tooMuch' }

/** An empty box means the whole balance. */
export const repaymentAmount = (text: string, balance: number): OwedAmount => {
  const amount = text.trim() === '' ? Math.max(0, balance) : typedAmount(text)
  if (!amount) return unreadable
  return amount > balance ? tooMuch : { ok: true, amount }
}

interface Owed {
  /** What was owed when the form was drawn. */
  balance: number
  /** Reads what is owed by now, which may be more. */
  readOwed: () => Promise<number>
  amountNeeded: string
  tooMuch: (owed: number) => string
}

/** The amount to pay; refuses the form where there is none, or more than is owed. */
export const readRepayment = async (text: string, { balance, readOwed, ...says }: Owed): Promise<number> => {
  const drawn = repaymentAmount(text, balance)
  if (drawn.ok) return drawn.amount
  if (drawn.problem === 'unreadable') return refuseForm(says.amountNeeded, 'amount')
  const owed = await readOwed()
  const now = repaymentAmount(text, owed)
  return now.ok ? now.amount : refuseForm(says.tooMuch(owed), 'amount')
}

export type AdjustmentDirection = 'down' | 'up'

/** The change that corrects a balance: below zero for "down", which can't take the balance below zero. */
export const adjustmentAmount = (text: string, direction: AdjustmentDirection, balance: number): OwedAmount => {
  const amount = typedAmount(text)
  if (amount === null) return unreadable
  if (direction === 'up') return { ok: true, amount }
  return amount > balance ? tooMuch : { ok: true, amount: -amount }
}
