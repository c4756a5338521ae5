/** Reads the amounts that are typed for a balance: what is paid of it, or what corrects it. */
import { typedAmount } from '../../kit/formats/money.ts'

export type OwedAmount = { ok: true; amount: number } | { ok: false; problem: 'unreadable' | 'tooMuch' }

const unreadable: OwedAmount = { ok: false, problem: 'unreadable' }
const tooMuch: OwedAmount = { ok: false, problem: 'tooMuch' }

/** An empty box means the whole balance. */
export const repaymentAmount = (text: string, balance: number): OwedAmount => {
  const amount = text.trim() === '' ? Math.max(0, balance) : typedAmount(text)
  if (!amount) return unreadable
  return amount > balance ? tooMuch : { ok: true, amount }
}

export type AdjustmentDirection = 'down' | 'up'

/** The change that corrects a balance: below zero for "down", which can't take the balance below zero. */
export const adjustmentAmount = (text: string, direction: AdjustmentDirection, balance: number): OwedAmount => {
  const amount = typedAmount(text)
  if (amount === null) return unreadable
  if (direction === 'up') return { ok: true, amount }
  return amount > balance ? tooMuch : { ok: true, amount: -amount }
}
