/** A payment as far as it is entered. Texts are as they were typed. */
import type { PaymentMethod } from '@corvessa/domain-core/rules'

export type SplitPart =
  { method: 'cash'; amount: number } | { method: 'momo'; amount: number; reference: string | null }

export interface PaymentDraft {
  /** By which what is still due is paid. */
  method: PaymentMethod
  split: boolean
  /** Those taken so far, in their order. */
  parts: readonly SplitPart[]
  cashText: string
  momoAmountText: string
  referenceText: string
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
  accountText: '',
  accountId: null,
})
