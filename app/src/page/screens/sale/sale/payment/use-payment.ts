/** A payment as it is entered, and what each button and key does to it. */
import type { PaymentMethod } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { isBarcode } from '../../../../kit/formats/barcode.ts'
import { formatLocalMoney, typedMoney } from '../../../../kit/formats/money.ts'
import { isScannedProduct } from '../../../../kit/inputs/momo-reference.ts'
import { rxReady } from '../prescription/prescription-draft.ts'
import type { Sale } from '../sale-state.ts'
import {
  type CreditAccount,
  decidePayment,
  notTaken,
  type OverLimit,
  type PaymentDecision,
  type PaymentProblem,
  previewPayment,
} from './payment-decision.ts'
import {
  draftWithParts,
  isBegun,
  newPaymentDraft,
  type PaymentDraft,
  removeSplitPart,
  toggleSplit,
} from './payment-draft.ts'
import { useCreditAccounts } from './use-credit-accounts.ts'

const problemText = (problem: PaymentProblem, draft: PaymentDraft, due: number): string => {
  switch (problem) {
    case 'unreadable':
      return t('cash.invalidAmount')
    case 'scanned':
      return t('pay.scanned')
    case 'notEnough':
      return t('cash.notEnough')
    case 'momoTooMuch':
      return t('momo.tooMuch', { amount: formatLocalMoney(due) })
    case 'partsTooMuch':
      return t('error.paymentsDontAddUp')
    case 'referenceTooLong':
      return t('momo.referenceTooLong')
    case 'notReference':
      return t('momo.notReference', { text: draft.referenceText.trim() })
    case 'notTaken':
      return t('pay.notTaken', { amounts: notTaken(draft) })
    case 'noAccount':
      return t('credit.pickFirst')
    case 'creditStopped':
      return t('error.creditBlocked')
  }
}

/** The payment in the foot of the basket, before it has begun. */
const NOT_BEGUN = newPaymentDraft('cash')

export const usePayment = (sale: Sale) => {
  const { stage, total, needs, taken, notesPayers, changePaying } = sale
  const paying = stage.kind === 'paying' ? stage : null
  const draft = paying?.draft ?? draftWithParts(NOT_BEGUN, taken)
  const accounts = useCreditAccounts(sale, draft)
  const account = accounts.picked
  const [overLimit, askOverLimit] = useState<OverLimit | null>(null)
  const preview = previewPayment(draft, { total, account })
  const busy = paying?.completing ?? false
  /** With no money to take there is nothing to split, owe or send. */
  const free = total === 0

  const edit = (changes: Partial<PaymentDraft>, error: string | null = null) =>
    changePaying(now => (now.completing ? {} : { draft: { ...now.draft, ...changes }, error }))

  const say = (error: string) => changePaying(() => ({ error }))

  /** The next product was scanned or typed into this box. */
  const leaveOut = (box: 'cashText' | 'momoAmountText' | 'referenceText') => {
    sale.missed.inVain(draft[box].trim())
    edit({ [box]: '' })
  }

  const submit = (given: { amount?: number; account?: CreditAccount } = {}) => {
    if (!paying || busy) return
    // The account in sight may be that of another name than the one typed last.
    if (draft.method === 'credit' && !given.account && !accounts.landed) return
    // If the sale is refused, the next try charges the same account, also when another one comes first by then.
    const charged = draft.method === 'credit' ? (given.account ?? account) : null
    // What is missing stays in sight. What was said of another account would now be said of this one.
    if (charged) edit({ accountId: charged.creditAccountId }, sale.missed.said() && paying.error)
    const decision = decidePayment(draft, { total, account, notesPayers, ...given })
    if (draft.method === 'momo' && isBarcode(draft.referenceText)) unlessProduct(draft.referenceText, decision)
    else take(decision)
  }

  const unlessProduct = (reference: string, decision: PaymentDecision) =>
    void sale.keysWait(async () => {
      const scanned = await isScannedProduct(reference)
      return () => {
        if (!scanned) return take(decision)
        leaveOut('referenceText')
        say(t('momo.scannedIntoReference'))
      }
    })

  const take = (decision: PaymentDecision) => {
    // They have kept the name that was asked about, or typed the ID in its place.
    if (decision.kind !== 'problem' && draft.method === 'momo' && draft.referenceText)
      sale.missed.wasNoProduct(draft.doubted)
    if (decision.kind === 'complete') sale.complete(decision.payments)
    else if (decision.kind === 'part') edit(decision.draft)
    else if (decision.kind === 'approveCredit') {
      const missing = sale.missed.tell(paying?.error ?? null) // before the manager comes
      if (missing === null) askOverLimit(decision)
      else say(missing)
    } else {
      const { problem } = decision
      if (problem === 'scanned') leaveOut(draft.method === 'cash' ? 'cashText' : 'momoAmountText')
      if (problem === 'notReference') {
        edit({ doubted: draft.referenceText.trim() })
        sale.missed.inVain(draft.referenceText.trim()) // until they have answered, it may be a product
      }
      if (problem === 'notTaken') edit({ leftOut: notTaken(draft) })
      say(problemText(problem, draft, preview.due))
    }
  }

  /**
   * In the foot of the basket a note can be taken before the payment has begun, and that pays. It was handed over, also if
   * something comes before the sale is recorded: `cashText` then stands in the box.
   */
  const payByNote = (amount: number, cashText = typedMoney(amount)) => {
    if (paying) {
      edit({ cashText }, paying.error)
      return submit({ amount })
    }
    const begun = { ...draft, cashText }
    if (!rxReady(sale.rx, needs)) return sale.startPaying(begun)
    const decision = decidePayment(draft, { total, amount, account: null })
    if (decision.kind === 'part') sale.startPaying(decision.draft)
    if (decision.kind !== 'complete') return
    sale.startPaying(begun)
    take(decision)
  }

  const payBy = (method: PaymentMethod) => {
    if (busy || (free && method !== 'cash')) return
    if (!paying) sale.startPaying(newPaymentDraft(method))
    // Asked whether that is a reference, they begin to pay anew: it is none.
    else if (draft.doubted !== '' && draft.doubted === draft.referenceText.trim())
      edit({ method, referenceText: '', doubted: '' })
    // After a prescription, or while the accounts are read, people press it again to pay by credit at all.
    else if (method === 'credit' && method === draft.method && accounts.unnamed) say(t('credit.pickFirst'))
    else if (method !== draft.method) edit({ method })
    // In a split payment it stands there already: by heart, people press it before they type how much.
    else if (!draft.split || isBegun(draft)) submit()
  }

  const split = () => {
    if (busy || free) return
    if (paying) edit(toggleSplit(draft))
    else sale.startPaying(newPaymentDraft('cash', { split: true }))
  }

  const back = () => {
    if (!paying || busy) return
    if (draft.split) edit(newPaymentDraft(draft.method))
    else if (needs.dispensing) {
      changePaying(() => ({ phase: 'rx', error: null }))
      sale.change(({ rx }) => ({ rx: rx && { ...rx, done: null } }))
    } else sale.backToSelling()
  }

  return {
    active: paying !== null,
    /** The prescription came before it. */
    prescribed: needs.dispensing,
    busy,
    free,
    draft,
    preview,
    error: paying?.error ?? null,
    accounts,
    edit,
    say,
    submit,
    payByNote,
    payBy,
    split,
    back,
    toBasket: sale.toBasket,
    takeBack: (place: number) => {
      const left = removeSplitPart(draft, place)
      if (paying) edit(left)
      else sale.change(() => ({ taken: left.parts }))
    },
    /** The charge over an account's limit that a manager is asked to approve now. */
    overLimit,
    askOverLimit,
  }
}

export type Payment = ReturnType<typeof usePayment>
