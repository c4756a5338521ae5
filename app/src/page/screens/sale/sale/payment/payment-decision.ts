/** What a payment comes to as it stands, and what confirming it does. */
import { MOMO_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import type { RowOf } from '../../../../kit/clients/writer-client.ts'
import { isBarcode } from '../../../../kit/formats/barcode.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { formatLocalMoney, parseMoney } from '../../../../kit/formats/money.ts'
import type { SalePayments } from '../sale-state.ts'
import { type PaymentDraft, type SplitPart, stillDue, withPart } from './payment-draft.ts'

export type CreditAccount = RowOf<'creditAccounts'>

/** Everything besides the draft that decides what a payment comes to. */
export interface Given {
  total: number
  /** The banknote that was tapped: it goes before the amount in the box. */
  amount?: number
  account: CreditAccount | null
  /** They write the payer's name where others write the ID. */
  notesPayers?: boolean
}

export type PaymentPreview = { due: number } & (
  | { kind: 'exact' | 'momo' | 'unreadable' | 'noAccount' }
  | { kind: 'change'; tendered: number; change: number }
  | { kind: 'short'; tendered: number; short: number }
  | { kind: 'part'; amount: number; leaves: number }
  | { kind: 'tooMuch'; amount: number }
  | { kind: 'credit'; account: CreditAccount; owesAfter: number; overBy: number }
)

export type PaymentProblem =
  | 'unreadable'
  | 'scanned'
  | 'notEnough'
  | 'momoTooMuch'
  | 'partsTooMuch'
  | 'referenceTooLong'
  | 'notReference'
  | 'notTaken'
  | 'noAccount'
  | 'creditStopped'

export interface OverLimit {
  payments: SalePayments
  account: CreditAccount
  amount: number
  overBy: number
}

export type PaymentDecision =
  | { kind: 'problem'; problem: PaymentProblem }
  | ({ kind: 'approveCredit' } & OverLimit)
  | { kind: 'part'; draft: PaymentDraft }
  | { kind: 'complete'; payments: SalePayments }

export const creditAfter = ({ balance, creditLimit }: CreditAccount, amount: number) => {
  const owesAfter = balance + amount
  return { owesAfter, overBy: creditLimit === null ? 0 : Math.max(0, owesAfter - creditLimit) }
}

/** Most likely it was typed by heart, and is a product or a patient. But some note who has paid. */
export const isName = (reference: string): boolean => /^\D+$/.test(reference)

/** Null for a text that is no amount; undefined for an empty box, which means all that is due. */
const amountIn = (text: string): number | null | undefined => {
  if (text.trim() === '') return undefined
  return isBarcode(text) ? null : parseMoney(text, CURRENCY)
}

/** In a split payment: the amounts that stand typed for the methods out of sight. */
export const notTaken = ({ split, method, cashText, momoAmountText }: PaymentDraft): string => {
  const typed = { cash: amountIn(cashText), momo: amountIn(momoAmountText) }
  const amounts = (['cash', 'momo'] as const).flatMap(one =>
    split && one !== method && typed[one] ? t(`pay.${one}Typed`, { amount: formatLocalMoney(typed[one]) }) : [],
  )
  return amounts.join(t('list.separator'))
}

export const previewPayment = (draft: PaymentDraft, { total, amount: given, account }: Given): PaymentPreview => {
  const due = stillDue(total, draft.parts)
  // Lines can leave the basket after a part was taken.
  if (due < 0) return { kind: 'tooMuch', due, amount: 0 }
  if (draft.method === 'credit') {
    return account ? { kind: 'credit', due, account, ...creditAfter(account, due) } : { kind: 'noAccount', due }
  }
  if (draft.method === 'momo') {
    const amount = draft.split ? amountIn(draft.momoAmountText) : undefined
    if (amount === null || amount === 0) return { kind: 'unreadable', due }
    if (amount === undefined || amount === due) return { kind: 'momo', due }
    return amount > due ? { kind: 'tooMuch', due, amount } : { kind: 'part', due, amount, leaves: due - amount }
  }
  // Of nothing, nothing is handed over.
  const amount = due === 0 ? undefined : (given ?? amountIn(draft.cashText))
  if (amount === null) return { kind: 'unreadable', due }
  if (amount === undefined) return { kind: 'exact', due }
  if (amount >= due) return { kind: 'change', due, tendered: amount, change: amount - due }
  return draft.split && amount > 0
    ? { kind: 'part', due, amount, leaves: due - amount }
    : { kind: 'short', due, tendered: amount, short: due - amount }
}

const partPayment = (part: SplitPart): SalePayments[number] => {
  const { method, amount } = part
  return { method, amount, ...(part.method === 'momo' && part.reference && { reference: part.reference }) }
}

const amountText = ({ method, split, cashText, momoAmountText }: PaymentDraft): string => {
  if (method === 'cash') return cashText
  return method === 'momo' && split ? momoAmountText : ''
}

export const decidePayment = (draft: PaymentDraft, given: Given): PaymentDecision => {
  const problem = (name: PaymentProblem): PaymentDecision => ({ kind: 'problem', problem: name })
  const reference = draft.method === 'momo' ? draft.referenceText.trim() : ''
  if (reference.length > MOMO_REFERENCE_MAX) return problem('referenceTooLong')
  if (isName(reference) && reference !== draft.doubted && !given.notesPayers) return problem('notReference')
  if (given.amount === undefined && isBarcode(amountText(draft))) return problem('scanned')

  const preview = previewPayment(draft, given)
  const { due } = preview
  const parts = draft.parts.map(partPayment)
  const complete = (last: SalePayments[number]): PaymentDecision => {
    const left = notTaken(draft)
    if (left !== '' && left !== draft.leftOut) return problem('notTaken')
    return { kind: 'complete', payments: [...parts, last] }
  }

  if (due < 0) return problem('partsTooMuch')
  if (due === 0) {
    // The amount is left out: a price that was raised meanwhile would else count as paid.
    return { kind: 'complete', payments: parts.length > 0 ? parts : [{ method: 'cash', tendered: 0 }] }
  }
  switch (preview.kind) {
    case 'noAccount':
      return problem('noAccount')
    case 'unreadable':
      return problem('unreadable')
    case 'short':
      return problem('notEnough')
    case 'tooMuch':
      return problem('momoTooMuch')
    case 'exact':
      return complete({ method: 'cash', amount: due })
    case 'change':
      return complete({ method: 'cash', amount: due, tendered: preview.tendered })
    case 'momo':
      return complete({ method: 'momo', amount: due, ...(reference && { reference }) })
    case 'part': {
      const { amount } = preview
      const part: SplitPart =
        draft.method === 'cash' ? { method: 'cash', amount } : { method: 'momo', amount, reference: reference || null }
      return { kind: 'part', draft: withPart(draft, part) }
    }
    case 'credit': {
      const { account, overBy } = preview
      if (account.blocked) return problem('creditStopped')
      const decision = complete({ method: 'credit', amount: due, creditAccountId: account.creditAccountId })
      return decision.kind === 'complete' && overBy > 0
        ? { ...decision, kind: 'approveCredit', account, amount: due, overBy }
        : decision
    }
  }
}

export const withOverLimitApproval = (payments: SalePayments, overLimitApprovalId: string): SalePayments =>
  payments.map(payment => (payment.method === 'credit' ? { ...payment, overLimitApprovalId } : payment))
