/** A payment as far as it is entered. Texts are as they were typed. */
import type { PaymentMethod } from '@corvessa/domain-core/rules'

export type SplitPart =
  { method: 'cash'; amount: number } | { method: 'momo'; amount: number; reference: string | null }

export interface PaymentDraft {
  /** How the rest of the sum is paid. */
  method: PaymentMethod
  split: boolean
  /** The parts of a split payment taken so far, in their order. */
  parts: readonly SplitPart[]
  cashText: string
  momoAmountText: string
  referenceText: string
  /** The reference that has no digits, once somebody was asked whether it is one. */
  doubted: string
  /** What was typed for another method, once somebody was told that it isn't taken. */
  leftOut: string
  accountText: string
  accountId: string | null
}

export const newPaymentDraft = (method: PaymentMethod, { split = false } = {}): PaymentDraft => ({
  method,
  split,
  parts: [],
  cashText: '',
  momoAmountText: '',
  referenceText: '',
  doubted: '',
  leftOut: '',
  accountText: '',
  accountId: null,
})

/** Whether anything was typed or picked for the method that is shown. The others keep theirs, out of sight. */
export const isBegun = (draft: PaymentDraft): boolean => {
  const { method, cashText, momoAmountText, referenceText, accountText, accountId } = draft
  const entered = { cash: [cashText], momo: [momoAmountText, referenceText], credit: [accountText, accountId] }
  return entered[method].some(Boolean)
}

/** Where some of it was paid before. */
export const draftWithParts = (draft: PaymentDraft, parts: PaymentDraft['parts']): PaymentDraft =>
  parts.length > 0 ? { ...draft, split: true, parts } : draft

/** Once a part was taken, the payment is a split one for good. */
export const toggleSplit = (draft: PaymentDraft): PaymentDraft =>
  draft.parts.length > 0 ? draft : { ...draft, split: !draft.split, momoAmountText: '' }

export const removeSplitPart = (draft: PaymentDraft, place: number): PaymentDraft => ({
  ...draft,
  parts: draft.parts.filter((_, one) => one !== place),
})

export const stillDue = (total: number, parts: PaymentDraft['parts']): number =>
  parts.reduce((due, { amount }) => due - amount, total)

/** With one more part. What is left is most likely paid the other way. */
export const withPart = ({ parts }: PaymentDraft, part: SplitPart): PaymentDraft => ({
  ...newPaymentDraft(part.method === 'cash' ? 'momo' : 'cash', { split: true }),
  parts: [...parts, part],
})
